import type { Rectangle } from "electron";
import type { Surroundings } from "../../shell/surroundings";
import { MovableClock } from "./clock";

/** How the desktop seals secrets: a real store, text that is only obscured, nothing, or a store whose key was lost. */
type Sealing = "store" | "basic_text" | "none" | "changed";

/** What the shell reads of its surroundings, the same object for the whole run. */
export const surroundings = {
  platform: process.platform,
  packaged: undefined as boolean | undefined,
  clock: new MovableClock(),
} satisfies Surroundings;

/** What the desktop is like; a program that drives the application changes it while it runs. */
export const desk = {
  /** The folder that holds the application's package.json. */
  root: "",
  /** The folder with what ships beside the application. */
  resources: "",
  data: "",
  drive: false,
  headless: true,
  dark: false,
  /** Red, green, blue and opacity in hexadecimal digits. */
  accent: "0a84ffff",
  /** Seconds since the person last did something. */
  idle: 0,
  sealing: "store" as Sealing,
  /** The names of the applications that open a scheme's links. */
  links: {} as Record<string, string>,
  trayBounds: undefined as Rectangle | undefined,
  workArea: { x: 0, y: 0, width: 1920, height: 1040 } as Rectangle,
};

interface Call {
  name: string;
  args: unknown[];
}

let calls: Call[] = [];

/** Notes what the application asked of the system. */
export function asked(name: string, ...args: unknown[]): void {
  if (desk.drive) calls.push({ name, args });
}

export function takeCalls(): Call[] {
  const taken = calls;
  calls = [];
  return taken;
}
