import type { Settings } from "../mesh/three-mf-settings";
import { isTooThick } from "../slicer/presets";

/** Settings of the slicer that are handed on as they are, and what they are called in a note. */
const HANDED_ON: Record<string, string> = {
  layer_height: "layer height",
  wall_loops: "walls",
  sparse_infill_density: "infill",
  support_threshold_angle: "support angle",
  sparse_infill_pattern: "infill pattern",
  top_shell_layers: "top layers",
  bottom_shell_layers: "bottom layers",
  seam_position: "seam",
};

/** What became of a project's settings: for the bed's note, which lists it between semicolons. */
export class Account {
  readonly #kept = new Set<string>();
  readonly #notKept = new Set<string>();

  keep(what: string): void {
    this.#kept.add(inList(what));
  }

  drop(what: string): void {
    this.#notKept.add(inList(what));
  }

  /** Keeps those of the settings that the slicer takes for this nozzle; `on` names the part that has them. */
  handOn(settings: Settings, nozzle: number, on = ""): Settings {
    const taken: Settings = {};
    const whose = on && ` on ${on}`;
    for (const [key, value] of Object.entries(settings)) {
      const name = HANDED_ON[key];
      if (!name || (key === "layer_height" && isTooThick(Number(value), nozzle))) {
        this.drop(key.replaceAll("_", " ") + whose);
        continue;
      }
      taken[key] = value;
      this.keep(name + whose);
    }
    return taken;
  }

  toString(): string {
    const line = (what: string, list: Set<string>) =>
      list.size ? [`${what}: ${[...list].join("; ")}.`] : [];
    return [...line("Kept", this.#kept), ...line("Not kept", this.#notKept)].join("\n");
  }
}

const inList = (what: string) => what.replace(/;?\s+/g, (gap) => (gap[0] === ";" ? ", " : " "));
