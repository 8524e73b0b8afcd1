import { withoutPrinter } from "../../rules/preset-names";
import { listOf, type ProjectSettings } from "../mesh/three-mf-settings";
import { PROCESSES, USUAL_PROCESS } from "../slicer/catalog";
import { USUAL_NOZZLE } from "../slicer/presets";
import type { Account } from "./project-account";
import { changedIn } from "./project-filaments";

/** What a bed has fields for beside its process; read from those. */
const ELSEWHERE = ["enable_support", "support_type", "brim_type"];

/** What is told even of a process that is not known here. */
const FILLING = ["layer_height", "wall_loops", "sparse_infill_density"];

const forNozzle = (nozzle: number) => PROCESSES.filter(({ nozzles }) => nozzles.includes(nozzle));

/** A number as a bed's field takes it, where 0 is the preset's. */
function inField(text = ""): number {
  const number = Number.parseFloat(text);
  return Number.isInteger(number) && number > 0 && number <= 100 ? number : 0;
}

/** What a bed has of a project's process. As overrides win over its fields, they hold only the rest. */
export function processIn(settings: ProjectSettings, account: Account) {
  const first = (key: string) => String(listOf(settings[key])[0] ?? "");
  const wanted = Number(first("nozzle_diameter")) || USUAL_NOZZLE;
  const hasNozzle = forNozzle(wanted).length > 0;
  const nozzle = hasNozzle ? wanted : USUAL_NOZZLE;
  const processes = forNozzle(nozzle);
  const [told, parent] = ["print_settings_id", "inherits_group"].map((key) =>
    withoutPrinter(first(key)),
  );
  const known =
    processes.find(({ name }) => name === told) ?? processes.find(({ name }) => name === parent);

  // All that is not as the process has it here, as far as that can be known.
  const own = new Set(known ? [] : FILLING.filter((key) => key in settings));
  for (const key of changedIn(settings)) own.add(key);
  for (const key of ELSEWHERE) own.delete(key);
  const asked = Object.fromEntries([...own].map((key) => [key, first(key)]));
  const taken = account.handOn(asked, nozzle);

  const alike = processes.find(({ layerHeight }) => layerHeight === Number(taken.layer_height));
  const usual = known ?? processes.find(({ name }) => name === USUAL_PROCESS) ?? processes[0];
  const process = (alike ?? usual)?.name ?? USUAL_PROCESS;
  if (process === known?.name) account.keep(`process ${process}`);
  else if (told && !known) account.drop(`the rest of process ${told}`);
  if (!hasNozzle) account.drop(`nozzle of ${wanted} mm`);

  const fields = {
    walls: inField(taken.wall_loops),
    infillPercent: inField(taken.sparse_infill_density),
  };
  const hasField: Record<string, unknown> = {
    layer_height: alike,
    wall_loops: fields.walls,
    sparse_infill_density: fields.infillPercent,
  };
  const rest = Object.entries(taken).filter(([key]) => !hasField[key]);
  return { nozzle, process, ...fields, overrides: Object.fromEntries(rest) };
}
