import {
  app,
  clipboard,
  type Menu,
  powerMonitor,
  safeStorage,
  shell,
  systemPreferences,
  Tray,
} from "electron";
import { asked, desk } from "./desk";

/** The application's icon in the tray, which no program can click from outside. */
export class ClickableTray extends Tray {
  static current: ClickableTray | undefined;
  menu: Menu | null = null;

  constructor(...given: ConstructorParameters<typeof Tray>) {
    super(...given);
    ClickableTray.current = this;
    // Electron gives back an object of its own, which knows nothing of this class's methods.
    const { setContextMenu, getBounds } = this;
    this.setContextMenu = (menu) => {
      this.menu = menu;
      setContextMenu.call(this, menu);
    };
    // Linux does not tell where the icon is.
    this.getBounds = () => desk.trayBounds ?? getBounds.call(this);
  }
}

/** Keeps what the application asks of the system from the desktop of whoever runs a test. */
export function holdBackFromSystem() {
  Object.assign(shell, {
    openExternal: async (url: string) => asked("openExternal", url),
    async openPath(path: string) {
      asked("openPath", path);
      return "";
    },
    showItemInFolder: (path: string) => asked("showItemInFolder", path),
  });
  const writeText = clipboard.writeText.bind(clipboard);
  clipboard.writeText = async (text) => {
    asked("clipboard", text);
    await writeText(text);
  };
  // It would give this build the links of the one that is installed.
  app.setAsDefaultProtocolClient = (scheme) => {
    asked("setAsDefaultProtocolClient", scheme);
    return true;
  };
  app.getApplicationNameForProtocol = (url) => desk.links[new URL(url).protocol.slice(0, -1)] ?? "";
  powerMonitor.getSystemIdleTime = () => desk.idle;
  // Not every version has it on Linux.
  systemPreferences.getAccentColor = () => "#0a84ffff";
  // A computer that runs tests has no keyring, and a person's must not be asked.
  safeStorage.setUsePlainTextEncryption(true);
  safeStorage.getSelectedStorageBackend = () => "gnome_libsecret";
}
