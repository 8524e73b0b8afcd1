import type { GetSettingsResponse, MaterialDefault } from "../../protocol";
import { computer } from "../data/computer.svelte";
import { inOrder } from "./in-order";
import { type Reader, read } from "./read.svelte";
import { settings } from "./transport";

const EVERY_MS = 15_000;

/**
 * Changes one part of the settings: what `to` makes of it shows at once, `send` tells the server,
 * and a refusal takes it back and is passed on.
 */
export type Change<Part> = (
  to: (part: Part) => Part,
  send: () => Promise<unknown>,
) => Promise<void>;

/** The parts that may be missing from the server's answer. */
type Optional = "vision" | "onshape" | "registry";
export type PartOf<Name extends Optional> = NonNullable<GetSettingsResponse[Name]>;

/** Follows the settings that the quarn keeps, for as long as the component that calls this is there. */
export function readSettings(every = EVERY_MS): Reader<GetSettingsResponse> {
  return read(
    () =>
      computer().configured ? { key: "settings", load: () => settings.getSettings({}) } : undefined,
    { every, streamed: false },
  );
}

const inTurn = {
  vision: inOrder(),
  onshape: inOrder(),
  registry: inOrder(),
  materialDefaults: inOrder(),
};

/** How a block changes the part of the settings that it shows. */
export function changing<Name extends Optional>(
  shown: Pick<Reader<GetSettingsResponse>, "change">,
  name: Name,
): Change<PartOf<Name>> {
  return (to, send) =>
    shown.change(
      (all) => {
        const part = all[name] as PartOf<Name> | undefined;
        return part ? { ...all, [name]: to(part) } : all;
      },
      () => inTurn[name](send),
    );
}

/**
 * Changes the materials' print defaults; gives how many beds are sliced again because of it. The
 * server takes the whole list, so the change is made to its newest one: another computer may have
 * changed another material since.
 */
export type ChangeDefaults = (
  to: (defaults: MaterialDefault[]) => MaterialDefault[],
) => Promise<number>;

export function changingDefaults(
  shown: Pick<Reader<GetSettingsResponse>, "change">,
): ChangeDefaults {
  return async (to) => {
    let beds = 0;
    await shown.change(
      (all) => ({ ...all, materialDefaults: to(all.materialDefaults) }),
      () =>
        inTurn.materialDefaults(async () => {
          const { materialDefaults } = await settings.getSettings({});
          const defaults = to(materialDefaults);
          beds = (await settings.setMaterialDefaults({ defaults })).resliced;
        }),
    );
    return beds;
  };
}
