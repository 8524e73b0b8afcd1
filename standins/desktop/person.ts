import { spawn } from "node:child_process";
import type { FileFilter } from "electron";
import { type Asked, nextAnswer } from "./answers";
import { POINTER } from "./contents";
import { desk } from "./desk";
import { BrowserWindow } from "./window";

/** True when somebody sits at the screen, and no program plays the person. */
const atScreen = (): boolean => !desk.drive && !desk.headless;

/** Hands something to a program of the system, and gives what it wrote; none without the program. */
function ask(program: string, ...args: string[]): Promise<string | undefined> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: ["ignore", "pipe", "ignore"] });
    let written = "";
    child.stdout.on("data", (part) => {
      written += part;
    });
    child.once("error", () => resolve(undefined));
    child.once("close", () => resolve(written.replace(/\n$/, "")));
  });
}

const OPENERS: Partial<Record<NodeJS.Platform, string>> = { darwin: "open", win32: "explorer.exe" };

/** Opens an address, a file or a folder as the person has it set up. */
export function openOnScreen(what: string): void {
  if (atScreen()) ask(OPENERS[process.platform] ?? "xdg-open", what);
}

/** The pages share the system's clipboard. */
export function copyOnScreen(text: string): void {
  const page = atScreen() && BrowserWindow.getFocusedWindow()?.webContents;
  const copy = `navigator.clipboard.writeText(${JSON.stringify(text)})`;
  if (page) page.executeJavaScript(copy, true).catch(() => {});
}

interface Options {
  title?: string;
  message?: string;
  defaultPath?: string;
  filters?: FileFilter[];
  properties?: string[];
}

/** Asks for a file or folder; the answer is a path, a list of them, or nothing. */
export async function askPath(dialog: Asked, options: Options): Promise<unknown> {
  if (!atScreen()) return nextAnswer(dialog);
  const { title, message, defaultPath = "", filters = [], properties = [] } = options;
  const words = message ?? title ?? (dialog === "save" ? "Save as" : "Open");
  const chosen = await ask(
    "zenity",
    "--file-selection",
    "--separator=\n",
    `--title=${words}`,
    `--filename=${defaultPath}`,
    ...(dialog === "save" ? ["--save"] : []),
    ...(properties.includes("openDirectory") ? ["--directory"] : []),
    ...(properties.includes("multiSelections") ? ["--multiple"] : []),
    ...filters.map(
      ({ name, extensions }) =>
        `--file-filter=${name} | ${extensions.map((one) => `*.${one}`).join(" ")}`,
    ),
  );
  if (chosen !== undefined) return chosen.split("\n");
  // Without the system's dialog the path is typed.
  const given = [`${words} (type the path)`, defaultPath].map((text) => JSON.stringify(text));
  const page = BrowserWindow.getFocusedWindow()?.webContents;
  return page?.executeJavaScript(`prompt(${given.join(", ")})`, true);
}

/** Asks something; the answer is the chosen button's label, or nothing. */
export async function askQuestion(options: {
  message: string;
  detail?: string;
  buttons?: string[];
}): Promise<unknown> {
  if (!atScreen()) return nextAnswer("question");
  const { message, detail = "", buttons = ["OK"] } = options;
  const [usual, other = usual] = buttons;
  const chosen = await ask(
    "zenity",
    "--question",
    "--switch",
    `--text=${message}\n\n${detail}`,
    ...buttons.map((label) => `--extra-button=${label}`),
  );
  if (chosen !== undefined) return chosen;
  // Without the system's dialog the page asks, and "OK" is the first button after the usual one.
  const words = JSON.stringify(`${message}\n\n${detail}\n\nOK: ${other}`);
  const page = BrowserWindow.getFocusedWindow()?.webContents;
  return (await page?.executeJavaScript(`confirm(${words})`, true)) ? other : usual;
}

interface Line {
  label: string;
  enabled: boolean;
  separator: boolean;
}

/** Draws a menu over the page; runs there as its own source text. Gives the chosen label. */
function drawMenu(lines: Line[], pointer: { x: number; y: number }): Promise<string> {
  return new Promise((choose) => {
    const menu = document.createElement("div");
    menu.popover = "auto";
    menu.role = "menu";
    Object.assign(menu.style, {
      position: "fixed",
      inset: "auto",
      margin: "0",
      padding: "4px",
      border: "1px solid GrayText",
      borderRadius: "8px",
      background: "Canvas",
      color: "CanvasText",
      font: "13px system-ui",
      boxShadow: "0 6px 20px #0004",
    });
    for (const { label, enabled, separator } of lines) {
      const line = document.createElement(separator ? "hr" : "button");
      menu.append(line);
      if (!(line instanceof HTMLButtonElement)) continue;
      line.textContent = label;
      line.disabled = !enabled;
      line.role = "menuitem";
      Object.assign(line.style, {
        all: "unset",
        display: "block",
        boxSizing: "border-box",
        width: "100%",
        padding: "4px 12px",
        borderRadius: "5px",
        opacity: enabled ? "1" : "0.4",
      });
      const mark = (on: boolean) => {
        line.style.background = on && enabled ? "Highlight" : "";
        line.style.color = on && enabled ? "HighlightText" : "";
      };
      for (const type of ["pointerenter", "focus"]) line.addEventListener(type, () => mark(true));
      for (const type of ["pointerleave", "blur"]) line.addEventListener(type, () => mark(false));
      line.addEventListener("click", () => {
        choose(label);
        menu.hidePopover();
      });
    }
    menu.addEventListener("toggle", (event) => {
      if ((event as ToggleEvent).newState === "open") return;
      choose("");
      menu.remove();
    });
    document.body.append(menu);
    menu.showPopover();
    const { width, height } = menu.getBoundingClientRect();
    menu.style.left = `${Math.max(0, Math.min(pointer.x, innerWidth - width - 8))}px`;
    menu.style.top = `${Math.max(0, Math.min(pointer.y, innerHeight - height - 8))}px`;
    const items = [...menu.querySelectorAll("button")].filter(({ disabled }) => !disabled);
    items[0]?.focus();
    menu.addEventListener("keydown", (event) => {
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
      if (!step) return;
      const now = items.indexOf(document.activeElement as HTMLButtonElement);
      items.at((now + step) % items.length)?.focus();
      event.preventDefault();
    });
  });
}

/** Shows a menu in a window; the answer is the chosen item's label, or nothing. */
export function askMenu(window: BrowserWindow | undefined, lines: Line[]): Promise<unknown> {
  const over = window ?? BrowserWindow.getFocusedWindow();
  if (!atScreen() || !over) return nextAnswer("menu");
  const draw = `(${drawMenu})(${JSON.stringify(lines)}, ${POINTER})`;
  return over.webContents.executeJavaScript(draw, true);
}
