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
  camera: boolean;
  run?: Run;
}

/** The print on a machine. */
export interface Run {
  /** Empty when it was started on the machine itself. */
  jobId: string;
  name: string;
  stage: "sending" | "preparing" | "printing";
  /** How long the work of this stage takes, and how much of it is done. */
  seconds: number;
  done: number;
  /** The length of the whole print. */
  printSeconds: number;
  layers: number;
  paused: boolean;
}
