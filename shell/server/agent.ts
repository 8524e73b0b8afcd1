import type { ChildProcess } from "node:child_process";
import { config, isConfigured } from "../config";
import { KeptProgram } from "../kept-program";
import { log } from "../logs";
import { onshapeAgentEnv } from "../onshape/passthrough";
import { startBinary } from "./binary";

/** So that switches in quick succession start one agent, for the last of them. */
const RESTART_MS = 500;

const note = (text: string | Uint8Array) => log("onshape-agent.log", text);

const agent = new KeptProgram(launch, (error) => {
  note(`the agent could not be started: ${error}\n`);
});

let wanted = false;
/** The agent learns at its start how to reach Onshape, so none starts before that is known. */
let allowed = false;

export function stopAgent(): Promise<void> {
  wanted = false;
  return agent.stop();
}

/** Ends the agent, and starts one for the quarn that the settings then name. */
export function restartAgent() {
  wanted = true;
  void agent.stop();
  if (allowed) agent.start(RESTART_MS);
}

/** From now on agents start, and one that was asked for already does. */
export function allowAgent() {
  allowed = true;
  if (wanted) restartAgent();
}

function launch(): ChildProcess | undefined {
  const record = config();
  if (!isConfigured(record)) return undefined;
  const { server, token } = record;
  const env = { QUARN_SERVER: server, QUARN_TOKEN: token, ...onshapeAgentEnv() };
  return startBinary(["agent", "-onshape"], note, env);
}
