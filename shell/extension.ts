import type { ExtensionState } from "../bridge/records";
import { userFile } from "./installation";

export const extensionFolder = () => userFile("browser-extension");

export const extensionState = async (): Promise<ExtensionState> => ({
  supported: false,
  folder: extensionFolder(),
  kept: "",
  latest: "",
  checking: false,
  error: "",
  browsers: [],
  seen: [],
  id: "",
});

export function startExtension() {}

export const checkExtension = extensionState;
