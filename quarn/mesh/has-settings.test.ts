/*
 * Builds small zipped projects in memory, each differing in at most one thing from a plain one,
 * and expects hasSettings to tell them apart. A row gives the project settings to replace, the
 * parts inside the single object and the answer.
 */
import { strToU8, zipSync } from "fflate";
import { expect, test } from "vitest";
import { hasSettings } from "./has-settings";

const usual = {
  filament_type: ["PLA"],
  filament_colour: ["#00AE42"],
  print_settings_id: "0.20mm Standard @BBL A1",
  default_print_profile: "0.20mm Standard @BBL A1",
  different_settings_to_system: ["", "", ""],
};
const part = (kind: string, more = "") =>
  `<part id="1" subtype="${kind}"><metadata key="matrix" value="1"/><metadata key="source_file" value="a.stl"/>${more}</part>`;

test.each([
  ["nothing but a part as it came", {}, part("normal_part"), false],
  ["two filaments", { filament_type: ["PLA", "PLA"] }, "", true],
  ["another material", { filament_type: ["PETG"] }, "", true],
  ["another process", { print_settings_id: "0.16mm Optimal @BBL A1" }, "", true],
  ["a setting changed", { different_settings_to_system: ["enable_support", ""] }, "", true],
  ["a hole", {}, part("negative_part"), true],
  ["a part's own setting", {}, part("normal_part", '<metadata key="wall_loops" value="6"/>'), true],
])("a project with %s", (_, changed, parts, expected) => {
  // The object's extruder and face count, like a part's matrix and source file, are also there in
  // the first case, which expects false: none of them may count as a setting.
  const object = `<object id="2"><metadata key="extruder" value="1"/><metadata face_count="20"/>${parts}</object>`;
  const project = zipSync({
    "Metadata/project_settings.config": strToU8(JSON.stringify({ ...usual, ...changed })),
    "Metadata/model_settings.config": strToU8(`<config>${object}</config>`),
  });
  expect(hasSettings(project)).toBe(expected);
});
