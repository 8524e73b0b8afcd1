import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { config, isConfigured } from "../config";
import { KeptProgram } from "../kept-program";
import { programLog } from "../logs";
import { onshapeAgentEnv } from "../onshape/passthrough";
import { binary } from "./binary";

/** So that switches in quick succession start one agent, for the last of them. */
const RESTART_MS = 500;

const log = () => programLog("onshape-agent.log");

const agent = new KeptProgram(launch, (error) => {
  log().write(`the agent could not be started: ${error}\n`);
});

export const stopAgent = () => agent.stop();

/** Ends the agent, and starts one for the quarn that the settings then name. */
export function restartAgent() {
  agent.stop();
  agent.start(RESTART_MS);
}

function launch(): ChildProcess | undefined {
  const record = config();
  if (!isConfigured(record) || !existsSync(binary())) return undefined;
  const child = spawn(binary(), ["agent", "-onshape"], {
    stdio: ["pipe", "pipe", "pipe"],
    windowsHide: true,
    env: {
      ...process.env,
      QUARN_SERVER: record.server,
      QUARN_TOKEN: record.token,
      ...onshapeAgentEnv(),
    },
  });
  if (child.pid === undefined) return child; // Its error is on the way.
  for (const output of [child.stdout, child.stderr]) {
    output.on("data", (text) => log().write(text));
  }
  return child;
}
