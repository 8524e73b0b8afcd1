/**
 * What the pages and the layout engine tell each other as JSON. Millimetres and degrees; a plate's
 * x and y begin at its corner. What may be absent is left out, never null.
 */

/** The least room around a prime tower, in mm, unless the person has parts stand closer. */
export const TOWER_GAP = 6;

export interface Vector {
  X: number;
  Y: number;
  Z: number;
}

/** A unit quaternion. */
export interface Quaternion extends Vector {
  W: number;
}

/** A mark's place in the part's own mesh, before any turn: its lower left corner lies at the origin. */
export interface MarkFrame {
  Origin: Vector;
  /** The way the text runs. */
  U: Vector;
  Normal: Vector;
  CapHeight: number;
}

/**
 * The part is turned by its rotation, then by yaw, counter-clockwise from above; then the lowest
 * corner of its footprint's box stands at x and y.
 */
export interface Place {
  x: number;
  y: number;
  yaw: number;
}

export interface Rectangle {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

/** A line of the part registry. */
export interface EngineLine {
  text: string;
  /** Cut on its own, not under the id. */
  apart: boolean;
  place?: MarkFrame;
}

interface EngineText {
  id: string;
  text: string;
  place?: MarkFrame;
}

interface EngineMarks {
  /** The id is cut. */
  engrave: boolean;
  uid: string;
  /** Cut under the id. */
  text: string;
  place?: MarkFrame;
  /** Which of the places found; 0 is the best. */
  choice: number;
  depth: number;
  version?: EngineLine;
  codes?: EngineLine;
  textMarks: EngineText[];
}

export interface EngineItem {
  id: string;
  /** Copies of one part share it. */
  part: string;
  /** The mesh's hash; empty for a part without one. */
  mesh: string;
  name: string;
  rotation?: Quaternion;
  place?: Place;
  color?: string;
  marks: EngineMarks;
}

export interface EngineBed {
  id: string;
  room: {
    w: number;
    h: number;
    keepOut?: Rectangle[];
    /** It fits several printer models. */
    several: boolean;
  };
  /** Between parts; absent for the usual. */
  gap?: number;
  brim?: number;
  color?: string;
  /** Its parts may go to other plates, and others' parts come to it. */
  held: boolean;
  items: EngineItem[];
}

interface EngineSet {
  beds: EngineBed[];
}

export interface LaidItem {
  id: string;
  place?: Place;
  rotation?: Quaternion;
}

export interface LaidBed {
  id: string;
  /** For a new plate: the given one that it is made like. */
  like?: string;
  items: LaidItem[];
}

export interface Laid {
  set: { beds: LaidBed[] };
  /** Says that a plate fewer would do. */
  note?: string;
  /** The room between parts at which it would. */
  closer?: number;
}

export interface CheckedItem {
  id: string;
  mesh: string;
  name: string;
  rotation: Quaternion;
  place: Place;
  color: string;
}

export interface CheckedBed {
  id: string;
  room: { w: number; h: number; z?: number; keepOut: Rectangle[] };
  gap?: number;
  items: CheckedItem[];
}

export interface Checked {
  /** By item: why it cannot print where it is. Each begins with "is ". */
  problems?: Record<string, string>;
  /** Those of them that print nowhere: no other place helps. */
  unfit?: string[];
  /** By item: what it needs supports for, however little hangs over. Each begins with "is ". */
  loose?: Record<string, string>;
  /** By plate: the room of its prime tower. */
  towers?: Record<string, Rectangle>;
}

export interface EngineMark {
  /** "version", "codes" or a text mark's; none for the engraved id's mark. */
  id?: string;
  uid?: boolean;
  text?: string;
  place?: MarkFrame;
  width?: number;
  height?: number;
  /** Follows "On the ". */
  face?: string;
  problem?: string;
}

/** What each operation asks for and answers. */
export interface Operations {
  arrange: {
    asks: { set: EngineSet; bed: string; ids: string[]; byPart: boolean; every: boolean };
    answers: { laid: Laid };
  };
  orient: { asks: { set: EngineSet; bed: string; ids: string[] }; answers: { laid: Laid } };
  put: { asks: { set: EngineSet; bed: string; items: EngineItem[] }; answers: { laid: Laid } };
  warm: { asks: { set: EngineSet }; answers: object };
  faces: { asks: { keys: string[] }; answers: { faces?: Record<string, Quaternion> } };
  check: { asks: { set: { beds: CheckedBed[] } }; answers: { checked: Checked } };
  marks: { asks: { items: EngineItem[] }; answers: { marks?: Record<string, EngineMark[]> } };
  markOnFace: {
    asks: { items: EngineItem[]; mark: string; point: Vector; normal: Vector };
    answers: { place: MarkFrame };
  };
}

export type Operation = keyof Operations;

export type Action<Op extends Operation = Operation> = Op extends Operation
  ? { op: Op } & Operations[Op]["asks"]
  : never;

/** In place of an operation's answer. */
export interface Unanswered {
  /** Meshes that the engine does not have and needs. */
  missing?: string[];
  refused?: string;
  error?: string;
}

/** What the engine's program offers to its worker as `quarnEngine`. */
export interface Engine {
  /** Takes a part's mesh file; answers why it does not read, or an empty text. */
  mesh(key: string, bytes: Uint8Array, name: string): string;
  /** Takes an action and gives its answer, both as JSON. */
  run(action: string): string;
}

declare global {
  /** Set by the engine's program, in its worker. */
  var quarnEngine: Engine | undefined;
}
