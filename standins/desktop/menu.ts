/*
 * Builds menus as plain objects and carries out what is chosen in them. A template becomes nested
 * items, with gaps filled from the table of roles. Setting the application menu flattens its tree
 * into a map from key strings to items, and a pressed shortcut clicks the item found there; a
 * popup instead waits for a path of labels and looks the item up. Both ways end in the item's
 * click, which prefers the template's own function to the role's action.
 */
import type { MenuItemConstructorOptions, PopupOptions } from "electron";
import { app } from "./app";
import { followShortcuts } from "./contents";
import { asked, surroundings } from "./desk";
import { askMenu } from "./person";
import { checkOptions, strict, unsupported } from "./strict";
import { BrowserWindow } from "./window";

type Template = MenuItemConstructorOptions;
type Role = NonNullable<Template["role"]>;

/**
 * What a role supplies where the template is silent. A role without run does nothing when chosen
 * unless the template has its own click.
 */
interface RoleItem {
  label: string;
  accelerator?: string;
  /** Chromium follows these keys by itself. */
  own?: boolean;
  run?: (window: BrowserWindow | undefined) => void;
  submenu?: () => Template[];
}

/**
 * Makes a role's action that runs an editing command in the window's page. Without a window
 * nothing happens, and a script that fails is ignored so that its rejection does not go unhandled.
 */
const edit = (command: string) => (window: BrowserWindow | undefined) => {
  window?.webContents.executeJavaScript(`document.execCommand("${command}")`, true).catch(() => {});
};
/**
 * Asked anew at each use, so labels and keys follow the platform in surroundings when an item is
 * built, not when this module loads.
 */
const mac = () => surroundings.platform === "darwin";
const separator: Template = { type: "separator" };

/**
 * A role that is absent here is passed to unsupported when an item with it is built.
 */
const ROLES: Partial<Record<Role, RoleItem>> = {
  undo: { label: "Undo", accelerator: "CmdOrCtrl+Z", own: true, run: edit("undo") },
  redo: { label: "Redo", accelerator: "Shift+CmdOrCtrl+Z", own: true, run: edit("redo") },
  cut: { label: "Cut", accelerator: "CmdOrCtrl+X", own: true, run: edit("cut") },
  copy: { label: "Copy", accelerator: "CmdOrCtrl+C", own: true, run: edit("copy") },
  paste: { label: "Paste", accelerator: "CmdOrCtrl+V", own: true, run: edit("paste") },
  pasteAndMatchStyle: {
    label: "Paste and Match Style",
    accelerator: "Shift+CmdOrCtrl+V",
    own: true,
    run: edit("paste"),
  },
  delete: { label: "Delete", run: edit("delete") },
  selectAll: { label: "Select All", accelerator: "CmdOrCtrl+A", own: true, run: edit("selectAll") },
  reload: {
    label: "Reload",
    accelerator: "CmdOrCtrl+R",
    run: (window) => window?.reload(),
  },
  toggleDevTools: { label: "Toggle Developer Tools", run: () => asked("toggleDevTools") },
  minimize: {
    label: "Minimize",
    accelerator: "CmdOrCtrl+M",
    run: (window) => window?.minimize(),
  },
  close: {
    label: "Close Window",
    accelerator: "CmdOrCtrl+W",
    run: (window) => window?.close(),
  },
  togglefullscreen: {
    label: "Toggle Full Screen",
    // A getter, because the table is made once while the platform is to be read when an item is
    // built.
    get accelerator() {
      return mac() ? "Control+Command+F" : "F11";
    },
    run: (window) => window?.setFullScreen(!window.isFullScreen()),
  },
  quit: { label: "Quit", accelerator: "CmdOrCtrl+Q", run: () => app.quit() },
  zoom: { label: "Zoom", run: () => asked("zoom") },
  front: { label: "Bring All to Front", run: () => asked("front") },
  about: { label: "About", run: () => asked("about") },
  services: { label: "Services", submenu: () => [] },
  hide: {
    label: "Hide",
    accelerator: "Command+H",
    run: () => {
      for (const window of BrowserWindow.getAllWindows()) window.hide();
    },
  },
  hideOthers: { label: "Hide Others", run: () => asked("hideOthers") },
  unhide: { label: "Show All", run: () => asked("unhide") },
  appMenu: {
    label: "quarn",
    // Submenus are functions so that each item built from a role gets its own fresh template.
    submenu: () => [
      { role: "about" },
      separator,
      { role: "services" },
      separator,
      { role: "hide" },
      { role: "hideOthers" },
      { role: "unhide" },
      separator,
      { role: "quit" },
    ],
  },
  fileMenu: { label: "File", submenu: () => [{ role: mac() ? "close" : "quit" }] },
  editMenu: {
    label: "Edit",
    submenu: () => [
      { role: "undo" },
      { role: "redo" },
      separator,
      { role: "cut" },
      { role: "copy" },
      { role: "paste" },
      ...(mac() ? [{ role: "pasteAndMatchStyle" } as const] : []),
      { role: "delete" },
      { role: "selectAll" },
    ],
  },
  windowMenu: {
    label: "Window",
    submenu: () => [
      { role: "minimize" },
      { role: "zoom" },
      ...(mac() ? [separator, { role: "front" } as const] : [{ role: "close" } as const]),
    ],
  },
};

const OPTIONS = [
  "role",
  "type",
  "label",
  "accelerator",
  "enabled",
  "visible",
  "checked",
  "submenu",
  "id",
  "click",
];

export class MenuItem {
  readonly id: string;
  readonly type: NonNullable<Template["type"]>;
  readonly role: Role | undefined;
  readonly accelerator: string | null;
  readonly submenu: Menu | undefined;
  label: string;
  enabled: boolean;
  visible: boolean;
  checked: boolean;
  private readonly options: Template;

  constructor(options: Template) {
    checkOptions("MenuItem", options, OPTIONS);
    const { role, submenu } = options;
    const known = role && (ROLES[role] ?? unsupported(`the menu role ${role}`));
    // The template's submenu wins over the role's. With only { role: "fileMenu" }, the item gets
    // the label "File", the type "submenu" and one child: close on macOS, quit elsewhere.
    const items = submenu ?? known?.submenu?.();
    this.options = options;
    this.id = options.id ?? "";
    this.role = role;
    this.type = options.type ?? (items ? "submenu" : "normal");
    this.label = options.label ?? known?.label ?? "";
    this.accelerator = options.accelerator ?? known?.accelerator ?? null;
    this.enabled = options.enabled ?? true;
    this.visible = options.visible ?? true;
    this.checked = options.checked ?? false;
    // An array is still a template and is built here, which recurses through this constructor; a
    // menu that is already built is used as it is.
    this.submenu = Array.isArray(items)
      ? Menu.buildFromTemplate(items)
      : (items as Menu | undefined);
  }

  /** The person chose it. */
  click(window = BrowserWindow.getFocusedWindow() ?? undefined): void {
    // Shortcuts and popups both arrive here, so this one check keeps disabled, hidden and parent
    // items from acting, whatever their state was when the menu was set.
    if (!this.enabled || !this.visible || this.submenu) return;
    // Flipped before the click function runs, so that the function reads the new state.
    if (this.type === "checkbox") this.checked = !this.checked;
    if (this.options.click) {
      const click = this.options.click as unknown as (...given: unknown[]) => void;
      click(this, window, {});
    } else if (this.role) {
      ROLES[this.role]?.run?.(window);
    }
  }

  /** The keys that reach the menu, worded as the pages word them. */
  get keys(): string | undefined {
    // Keys that Chromium handles itself are left out, or the command would run twice.
    if (!this.accelerator || !this.visible || (this.role && ROLES[this.role]?.own))
      return undefined;
    // The last part is the key and those before it are modifiers. "Shift+CmdOrCtrl+N" becomes
    // "shift+meta+n" on macOS and "ctrl+shift+n" elsewhere.
    const parts = this.accelerator.toLowerCase().split("+");
    const key = parts.pop();
    const held = parts.map((part) => {
      if (/^(cmdorctrl|commandorcontrol)$/.test(part)) return mac() ? "meta" : "ctrl";
      if (/^(cmd|command|super|meta)$/.test(part)) return "meta";
      if (/^(ctrl|control)$/.test(part)) return "ctrl";
      return /^(alt|option)$/.test(part) ? "alt" : part;
    });
    // The fixed order ctrl, alt, shift, meta must match the one in which the page words a pressed
    // key, for the two strings are compared as a whole.
    return [...["ctrl", "alt", "shift", "meta"].filter((one) => held.includes(one)), key].join("+");
  }
}

export class Menu {
  readonly items: MenuItem[] = [];
  private static shown: Menu | null = null;

  static buildFromTemplate(template: Template[]): Menu {
    const menu = new Menu();
    for (const item of template) menu.append(new MenuItem(item));
    return strict("Menu", menu);
  }

  static getApplicationMenu = (): Menu | null => Menu.shown;
  /**
   * Replaces the menu and all its shortcuts together; null leaves an empty list of shortcuts. Keys
   * are collected only here, so an item made visible later has no shortcut until the menu is set
   * again.
   */
  static setApplicationMenu(menu: Menu | null): void {
    Menu.shown = menu;
    const byKeys = new Map<string, MenuItem>();
    const visit = (items: MenuItem[]) => {
      for (const item of items) {
        const { keys } = item;
        // The first item with a shortcut has it.
        if (keys && !byKeys.has(keys)) byKeys.set(keys, item);
        // Submenus are visited right after their parent, so "first" means first from top to bottom
        // through the whole tree.
        if (item.submenu) visit(item.submenu.items);
      }
    };
    visit(menu?.items ?? []);
    followShortcuts([...byKeys.keys()], (keys) => byKeys.get(keys)?.click());
  }

  append(item: MenuItem): void {
    this.items.push(item);
  }

  /** The item at a path of labels, as "View/Printers". */
  find(path: string): MenuItem | undefined {
    const [label, ...rest] = path.split("/");
    const item = this.items.find((one) => one.label === label);
    // "View/Printers" finds "View" here and asks its submenu for "Printers", where nothing is left
    // and the item itself is returned. A missing label or submenu along the way gives undefined.
    return rest.length ? item?.submenu?.find(rest.join("/")) : item;
  }

  popup({ window: given, callback }: PopupOptions = {}): void {
    const window = given as unknown as BrowserWindow | undefined;
    // Only the top level is listed, without hidden items, but the answer may be a path into a
    // submenu.
    const lines = this.items
      .filter(({ visible }) => visible)
      .map(({ label, enabled, type }) => ({ label, enabled, separator: type === "separator" }));
    asked("menu", lines);
    // An empty answer means that nothing was chosen: the callback still runs, and no item is
    // clicked.
    askMenu(window, lines).then((answer) => {
      const item = typeof answer === "string" && answer ? this.find(answer) : undefined;
      if (answer && !item) console.error(`The menu has no item "${answer}".`);
      // Some systems tell that the menu closed before they tell what was chosen.
      callback?.();
      item?.click(window);
    });
  }
}
