/*
 * Converts between a print target and the string values of a picker, and answers what a target is
 * called, which catalogue models it allows and whether a printer fits it. A target names printers,
 * a model, or any printer, and where several are set, printer ids are looked at before the model.
 * The picker's list is built from the printers plus the current target's model.
 */
import { create } from "@bufbuild/protobuf";
import { type CatalogModel, type Printer, type Target, TargetSchema } from "../../protocol";

/** The choice that means any printer. Others are a printer's id, or "model:" and a model. */
const ANY = "any";
const MODEL = "model:";

/**
 * An absent target, or one with nothing set, also becomes "any".
 */
export function targetChoice(target: Target | undefined): string[] {
  if (target && target.printerIds.length > 0) return target.printerIds;
  return target?.model ? [MODEL + target.model] : [ANY];
}

/**
 * The first model value wins over everything else. Otherwise "any" is filtered out and the rest
 * are taken as printer ids, so ["any", "a"] gives printer a, and an empty choice gives any
 * printer.
 */
export function targetOf(choice: string[]): Target {
  const model = choice.find((value) => value.startsWith(MODEL));
  if (model) return create(TargetSchema, { model: model.slice(MODEL.length) });
  const printerIds = choice.filter((value) => value !== ANY);
  return create(TargetSchema, printerIds.length > 0 ? { printerIds } : { any: true });
}

interface TargetOption {
  value: string;
  label: string;
  detail?: string;
  group?: string;
  /** Choosing it drops every other choice. */
  alone?: boolean;
}

export function targetOptions(printers: Printer[], current: Target | undefined): TargetOption[] {
  // A model is offered only when the current target has one; without that option its "model:"
  // value would match nothing in the list.
  const model = current?.model;
  return [
    { value: ANY, label: "Any printer", detail: "The first that is free", alone: true },
    ...(model ? [{ value: MODEL + model, label: `Any ${model}`, alone: true }] : []),
    ...printers.map((printer) => ({
      value: printer.id,
      label: printer.name,
      detail: printerLine(printer),
      group: "Printers",
    })),
  ];
}

function printerLine({ model, broken, online }: Printer): string {
  if (broken) return `${model} · marked broken`;
  return online ? model : `${model} · offline`;
}

/** All that is needed of a printer to name it. */
export type Named = Pick<Printer, "id" | "name">;

export function targetName(target: Target | undefined, printers: readonly Named[]): string {
  if (target && target.printerIds.length > 0) {
    const named = new Map(printers.map(({ id, name }) => [id, name]));
    const known = target.printerIds.filter((id) => named.has(id));
    // Ids without a printer are counted, not named, and come last: ["x", "a"] with only a known
    // gives "Anna, a printer".
    const gone = target.printerIds.length - known.length;
    return [...known.map((id) => named.get(id)), ...Array(gone).fill("a printer")].join(", ");
  }
  if (target?.any) return "any printer";
  return target?.model ? `any ${target.model}` : "no printer yet";
}

/** The catalogue's models that a target allows. */
export function targetModels(
  target: Target | undefined,
  printers: Printer[],
  catalogModels: CatalogModel[],
): CatalogModel[] {
  if (target && target.printerIds.length > 0) {
    // Printers picked by id count even when marked broken, unlike in `anyModels`.
    const models = printers.filter(({ id }) => target.printerIds.includes(id));
    return modelsOf(models, catalogModels);
  }
  if (target?.model) return catalogModels.filter(({ model }) => model === target.model);
  return anyModels(printers, catalogModels);
}

/** The catalogue's models of the printers that are not marked broken. */
export function anyModels(printers: Printer[], catalogModels: CatalogModel[]): CatalogModel[] {
  return modelsOf(
    printers.filter(({ broken }) => !broken),
    catalogModels,
  );
}

function modelsOf(printers: Printer[], catalogModels: CatalogModel[]): CatalogModel[] {
  // Empty model names are removed so that they cannot match a catalogue entry with an empty model.
  // The result keeps the catalogue's order.
  const models = new Set(printers.map(({ model }) => model).filter(Boolean));
  return catalogModels.filter(({ model }) => models.has(model));
}

/**
 * Looks only at id and model, so a broken or offline printer can still match. A target with
 * nothing set matches none.
 */
export function printsOn(
  target: Target | undefined,
  printer: Pick<Printer, "id" | "model">,
): boolean {
  if (!target) return false;
  if (target.printerIds.length > 0) return target.printerIds.includes(printer.id);
  return target.model ? target.model === printer.model : target.any;
}
