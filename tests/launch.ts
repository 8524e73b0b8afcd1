import { type ChildProcess, spawn } from "node:child_process";
import { resolve } from "node:path";
import type { Computer } from "../standins/desktop/desk";
import { electron } from "../tools/electron";
import { openScreen } from "../tools/screen";

export interface Start extends Computer {
  seed?: "demo" | "empty" | "large";
  /** As on a new computer: no settings file, so no quarn is hosted. */
  fresh?: boolean;
  /** The folder of a build that lies elsewhere. */
  program?: string;
  /** A folder to go on with; none makes a new one that goes with the application. */
  data?: string;
  /** Hosts of the outside world, and the ports of this computer that play them. No others are there. */
  hosts?: Record<string, number>;
  /** Files or a link handed over at launch. */
  launch?: string[];
  /** Where that happens. */
  folder?: string;
  /** Its quarn listens where others on the network look for one. */
  isFound?: boolean;
  /** More of the environment that it runs in. */
  env?: Record<string, string>;
}

/** One for each worker: on a shared one, a test's windows would take the focus from another's. */
let screen: Promise<string> | undefined;

/** Keeps Chromium's own requests on this computer. */
const reach = (hosts: Record<string, number>) => {
  const played = Object.entries(hosts).map(([host, port]) => `MAP ${host} 127.0.0.1:${port}`);
  const rules = [...played, "MAP * ~NOTFOUND", "EXCLUDE 127.0.0.1", "EXCLUDE localhost"];
  return [`--host-resolver-rules=${rules.join()}`, "--ignore-certificate-errors"];
};

/** Starts an Electron program on a data folder. Its pages' port gets into the file there. */
export async function startElectron(
  program: string,
  data: string,
  args: string[],
  { hosts = {}, folder, env }: Pick<Start, "hosts" | "folder" | "env"> = {},
): Promise<ChildProcess> {
  if (process.platform === "linux") screen ??= openScreen();
  const switches = [
    ...["--no-sandbox", "--remote-debugging-port=0"],
    ...[...reach(hosts), `--user-data-dir=${data}`],
  ];
  return spawn(program, [...switches, ...args], {
    stdio: ["ignore", "pipe", "pipe"],
    cwd: folder,
    env: {
      ...process.env,
      DISPLAY: await screen,
      WAYLAND_DISPLAY: "",
      // The person's own desktop hears nothing of it.
      DBUS_SESSION_BUS_ADDRESS: "disabled:",
      ...env,
    },
  });
}

/** Starts the application so that it can be driven, as a person or the system does. */
export function launch(data: string, start: Start = {}): Promise<ChildProcess> {
  const { platform, installed, dark, program = process.cwd(), launch = [], seed = "demo" } = start;
  const computer: Computer = { platform, installed, dark };
  // Electron sorts what stands before the dashes when it starts an application again.
  const args = ["--", "-r", resolve("build/desktop/main.cjs"), program, ...launch];
  return startElectron(electron(), data, args, {
    ...start,
    env: { QUARN_DESK: JSON.stringify(computer), QUARN_SIMULATION_SEED: seed, ...start.env },
  });
}
