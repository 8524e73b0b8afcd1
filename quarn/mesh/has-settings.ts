import { listOf, readModelSettings, readProjectSettings } from "./three-mf-settings";
import { unpack } from "./zip";

/**
 * Whether a project has colors, supports or settings, which are lost where only its shape is read. One
 * that is in a single PLA and as the slicer begins has none.
 */
export function hasSettings(bytes: Uint8Array): boolean {
  const files = unpack(bytes, (name) => /Metadata\/(model|project)_settings\.config$/i.test(name));
  const project = readProjectSettings(files.get("Metadata/project_settings.config"));
  const told = files.get("Metadata/model_settings.config") ?? new Uint8Array();
  const { objects, parts } = readModelSettings(told);
  return (
    listOf(project.filament_type).some((material, i) => i > 0 || material !== "PLA") ||
    project.print_settings_id !== project.default_print_profile ||
    listOf(project.different_settings_to_system).some(Boolean) ||
    [...parts.values()].some(({ kind }) => kind !== "" && kind !== "normal_part") ||
    [...objects.values(), ...parts.values()].some(
      ({ settings }) => Object.keys(settings).length > 0,
    )
  );
}
