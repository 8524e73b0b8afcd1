import { isMac } from "../data/computer.svelte";
import { orWords, sentence } from "../data/formats";
import {
  isFunctionKey,
  swipe,
  type ViewDrag,
  type ViewKey,
  type ViewMove,
  type ViewPreset,
  type ViewSwipe,
} from "./view-presets";

const MOVES: ViewMove[] = ["turn", "pan", "zoom"];
const MOVE_LABELS: Record<ViewMove, string> = { turn: "Turn", pan: "Pan", zoom: "Zoom" };

/** The order in which held keys are named. */
const ORDER: ViewKey[] = ["f2", "f3", "f4", "ctrl", "alt", "shift", "command"];

function keyName(key: ViewKey, mac: boolean): string {
  if (key === "alt") return mac ? "Option" : "Alt";
  if (key === "command") return mac ? "⌘" : "Ctrl";
  return isFunctionKey(key) ? key.toUpperCase() : sentence(key);
}

/** A gesture with the keys that are held for it. */
function chord(keys: ViewKey[], gesture: string, mac: boolean): string {
  const held = ORDER.filter((key) => keys.includes(key)).map((key) => keyName(key, mac));
  return [...new Set(held), gesture].join(" + ");
}

const swipeWords = ({ keys }: ViewSwipe, mac: boolean) => chord(keys, "two-finger scroll", mac);

/** A trackpad has no middle button. */
function trackpadWords({ button, keys }: ViewDrag, mac: boolean): string[] {
  if (button === "middle") return [];
  if (button === "right") return [chord(keys, "two-finger click and drag", mac)];
  return [chord(keys, keys.length > 0 ? "drag" : "one-finger drag", mac)];
}

/** How a mouse does a move. Left drags with keys like Alt are for trackpads. */
function mouseWaysOf(preset: ViewPreset, move: ViewMove, mac = isMac()): string[] {
  const drags = preset.drags.filter(
    ({ button, keys, does }) =>
      does === move && (button !== "left" || keys.length === 0 || keys.some(isFunctionKey)),
  );
  const ways = drags.map(({ button, keys }) => chord(keys, `${button}-drag`, mac));
  return [...new Set(move === "zoom" ? [...ways, "scroll"] : ways)];
}

/** Only a Mac tells a swipe from a mouse wheel: elsewhere two fingers zoom, as the wheel does. */
function swipesOf(preset: ViewPreset, mac: boolean): ViewSwipe[] {
  const bare = preset.swipes.some(({ keys }) => keys.length === 0);
  if (!mac) return [swipe([], "zoom")];
  return bare ? preset.swipes : [...preset.swipes, swipe([], "zoom")];
}

function trackpadWaysOf(preset: ViewPreset, move: ViewMove, mac = isMac()): string[] {
  const swipes = swipesOf(preset, mac).filter(({ does }) => does === move);
  const drags = preset.drags.filter(({ does }) => does === move);
  return [
    ...new Set([
      ...swipes.map((swipe) => swipeWords(swipe, mac)),
      ...(move === "zoom" ? ["pinch"] : []),
      ...drags.flatMap((drag) => trackpadWords(drag, mac)),
    ]),
  ];
}

/** All ways to turn, pan and zoom, a row for each. */
export function tableOf(preset: ViewPreset, mac = isMac()) {
  return MOVES.map((move) => ({
    move,
    label: MOVE_LABELS[move],
    mouse: sentence(orWords(mouseWaysOf(preset, move, mac))),
    trackpad: sentence(orWords(trackpadWaysOf(preset, move, mac))),
  }));
}

function hintsOf(preset: ViewPreset, mac: boolean) {
  const [turn = "", pan = "", zoom = ""] = MOVES.map((move) => mouseWaysOf(preset, move, mac)[0]);
  return { turn: sentence(turn), pan, zoom };
}

/** The line under a view. */
export function viewHint(preset: ViewPreset, mac = isMac()): string {
  const { turn, pan, zoom } = hintsOf(preset, mac);
  return `${turn} turns the view · ${pan} pans · ${zoom} zooms`;
}

/** The tooltip of a view without room for a line. */
export function tooltipOf(preset: ViewPreset, mac = isMac()): string {
  const { turn, pan, zoom } = hintsOf(preset, mac);
  return `${turn} to turn, ${pan} to pan, ${zoom} to zoom, double-click to look at it whole`;
}
