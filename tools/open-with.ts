import { PART_EXTENSIONS } from "../bridge/file-names";

/** The endings of what opens in the application. */
export const OPENED = [...PART_EXTENSIONS, "scad"];

const CLASS = "quarn.file";

/**
 * Has Windows offer the application under "Open with", in the words of its installer. What a
 * `fileAssociations` of its maker does instead is to take such files from the programs that open them,
 * and to leave them with none when the application goes.
 */
export function openWith(): string {
  const each = (line: (list: string) => string) =>
    OPENED.map((ending) => `  ${line(`"Software\\Classes\\.${ending}\\OpenWithProgids"`)}`);
  const key = `SHELL_CONTEXT "Software\\Classes\\${CLASS}`;
  return [
    "!macro customInstall",
    `  WriteRegStr ${key}" "" "3D file"`,
    `  WriteRegStr ${key}\\DefaultIcon" "" "$appExe,0"`,
    `  WriteRegStr ${key}\\shell\\open\\command" "" '"$appExe" "%1"'`,
    ...each((list) => `WriteRegNone SHELL_CONTEXT ${list} "${CLASS}"`),
    "!macroend",
    "!macro customUnInstall",
    ...each((list) => `DeleteRegValue SHELL_CONTEXT ${list} "${CLASS}"`),
    `  DeleteRegKey ${key}"`,
    "!macroend",
    "",
  ].join("\n");
}
