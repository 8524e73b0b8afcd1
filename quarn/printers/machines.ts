/** A simulated printer as it stands on its shelf, whether or not this quarn knows it. */
export interface Machine {
  /** Its serial number. */
  id: string;
  name: string;
  model: string;
  host: string;
  /** What its own screen shows. */
  accessCode: string;
  /** What this quarn was told; empty until it is added. */
  knownCode: string;
  /** It tells the network that it is there. */
  heard: boolean;
  on: boolean;
  lanOnly: boolean;
  developerMode: boolean;
  /** It is new: once it is added, somebody goes to its screen and turns on both of these. */
  unpacked?: boolean;
  /** When that is done, in milliseconds since 1970. */
  setUpAt?: number | undefined;
  camera: boolean;
  /** What its trays hold until somebody says otherwise. */
  reels: readonly Reel[];
  run?: Run;
}

/** `left` in percent, when the reel has a tag that says so. */
export type Reel = readonly [tray: number, filamentId: string, color: string, left?: number];

/** The print on a machine, from the moment it is sent there. */
export interface Run {
  /** Empty when it was started on the machine itself. */
  jobId: string;
  name: string;
  material: string;
  /** How long it prints, once it has begun to. */
  seconds: number;
  layers: number;
  /** The kind of plate changer whose routine its G-code ends with; empty for none. */
  changer: string;
  /** Seconds of work that were done at the time `at`. */
  done: number;
  at: number;
  paused: boolean;
  /** It is paused by a fault that the printer reports, not by somebody's hand. */
  isStuck?: boolean;
  /** A part has come loose from the plate, which only somebody who looks at it sees. */
  isLoose?: boolean;
}

export const takesCommands = ({ on, lanOnly, developerMode, accessCode, knownCode }: Machine) =>
  on && lanOnly && developerMode && accessCode === knownCode;
