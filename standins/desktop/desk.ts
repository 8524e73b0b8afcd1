import type { Rectangle } from "electron";
import type { Surroundings } from "../../shell/surroundings";
import { MovableClock } from "./clock";

/** What whoever starts the application says about its computer, as JSON in `QUARN_DESK`. */
export interface Computer {
  platform?: NodeJS.Platform;
  /** As a build that was installed, which keeps itself up to date and opens at login. */
  installed?: boolean;
  dark?: boolean;
}

export const computer: Computer = JSON.parse(process.env.QUARN_DESK ?? "{}");

/** What the shell reads of its surroundings, the same object for the whole run. */
export const surroundings = {
  platform: computer.platform ?? process.platform,
  packaged: computer.installed || (computer.platform ? false : undefined),
  clock: new MovableClock(),
} satisfies Surroundings;

/** What a test can change while the application runs. */
export const desk = {
  /** Seconds since the person last did something. */
  idle: 0,
  trayBounds: undefined as Rectangle | undefined,
  /** The names of the applications that open a scheme's links. */
  links: {} as Record<string, string>,
};

interface Call {
  name: string;
  args: unknown[];
}

let calls: Call[] = [];

/** Notes what the application asked of the system. */
export const asked = (name: string, ...args: unknown[]) => void calls.push({ name, args });

export function takeCalls(): Call[] {
  const taken = calls;
  calls = [];
  return taken;
}
