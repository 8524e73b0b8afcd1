import { dirname } from "node:path";
import { asked, desk, surroundings } from "./desk";
import { copyOnScreen, openOnScreen } from "./person";
import { readShortcutLink } from "./shortcut";
import { Emitter, strict } from "./strict";

class Theme extends Emitter {
  constructor() {
    super("nativeTheme", ["updated"]);
  }
  get shouldUseDarkColors(): boolean {
    return desk.dark;
  }
}

export const nativeTheme = new Theme();

export const systemPreferences = strict("systemPreferences", {
  getAccentColor(): string {
    return surroundings.platform === "linux" ? `#${desk.accent}` : desk.accent;
  },
});

class Power extends Emitter {
  constructor() {
    super("powerMonitor", ["resume"]);
  }
  getSystemIdleTime = (): number => desk.idle;
}

export const powerMonitor = new Power();

let copied = "";

export const clipboard = strict("clipboard", {
  async writeText(text: string): Promise<void> {
    copied = text;
    copyOnScreen(text);
    asked("clipboard", text);
  },
  readText: async () => copied,
});

export const shell = strict("shell", {
  async openExternal(url: string): Promise<void> {
    asked("openExternal", url);
    openOnScreen(url);
  },
  async openPath(path: string): Promise<string> {
    asked("openPath", path);
    openOnScreen(path);
    return "";
  },
  readShortcutLink,
  showItemInFolder(path: string): void {
    asked("showItemInFolder", path);
    openOnScreen(dirname(path));
  },
});
