import { create } from "@bufbuild/protobuf";
import { type PlateChanger, type PresetSetting, PresetSettingSchema } from "../../../protocol";
import { forget, recallJson, remember } from "../../data/page-storage";

// A printer's own settings go with its kind of changer. They are kept here, so that who only looked
// at another kind has them again.

const keyOf = (printerId: string, kindId: string) => `changer-settings/${printerId}/${kindId}`;

export function keepSettings(printerId: string, { kindId, settings }: PlateChanger): void {
  const key = keyOf(printerId, kindId);
  const kept = settings.map(({ key, values, list }) => ({ key, values, list }));
  if (kept.length > 0) remember(key, JSON.stringify(kept));
  else forget(key);
}

/** Those that the printer had when it last had this kind. */
export function keptSettings(printerId: string, kindId: string): PresetSetting[] {
  const kept = recallJson(keyOf(printerId, kindId));
  return Array.isArray(kept) ? kept.map((one) => create(PresetSettingSchema, one)) : [];
}
