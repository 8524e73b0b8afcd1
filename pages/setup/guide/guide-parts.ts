import type { Component } from "svelte";
import type { Family } from "../families";
import AHome, { at as aHome } from "../screens/a1/Home.svelte";
import ALanOnly, { at as aLanOnly } from "../screens/a1/LanOnly.svelte";
import ANotice, { at as aNotice } from "../screens/a1/Notice.svelte";
import ASettings, { at as aSettings } from "../screens/a1/Settings.svelte";
import { A, type Canvas, type KeyName, type Mark, P1, X } from "../screens/frame";
import PNotice, { at as pNotice } from "../screens/p1/Notice.svelte";
import PSettings, { at as pSettings } from "../screens/p1/Settings.svelte";
import Wlan, { at as wlan } from "../screens/p1/Wlan.svelte";
import XLanOnly, { at as xLanOnly } from "../screens/x1/LanOnly.svelte";
import List, { at as list } from "../screens/x1/List.svelte";
import XNotice, { at as xNotice } from "../screens/x1/Notice.svelte";
import Setting, { at as setting } from "../screens/x1/Setting.svelte";

/** The picture of a printer's screen at one moment. */
export interface GuideShot extends Canvas {
  screen: Component<Record<string, unknown>>;
  props?: Record<string, unknown>;
  /** In the order in which the person acts. */
  marks: Mark[];
  press?: KeyName;
  /** Says what the picture shows. */
  label: string;
}

export interface GuidePart {
  title: string;
  /** Where to look, or what to expect. */
  why: string;
  /** It belongs to turning LAN Only on. */
  lanOnly?: boolean;
  shot: GuideShot;
}

export const lanOnlyMeans =
  "With LAN Only on, Bambu’s cloud and the Handy app stop reaching the printer. Bambu Studio on this network still works.";

/** A drawing with what it is told, and what is marked on it. */
function drawn<Props extends object>(
  screen: Component<Props>,
  props: Props,
  ...marks: Mark[]
): Pick<GuideShot, "screen" | "props" | "marks"> {
  return { screen, props, marks } as unknown as GuideShot;
}

const a1 = (): GuidePart[] => [
  {
    title: "Tap Setting",
    why: "On the home screen.",
    lanOnly: true,
    shot: {
      ...A,
      ...drawn(AHome, {}, aHome.setting),
      label: "The home screen, with Setting ringed",
    },
  },
  {
    title: "Go to page 3, tap LAN Only Mode",
    why: "The arrows at the right turn the pages.",
    lanOnly: true,
    shot: {
      ...A,
      ...drawn(ASettings, {}, aSettings.down, aSettings.lanOnly),
      label: "Settings, page 3 of 4, with the down arrow and LAN Only Mode ringed",
    },
  },
  {
    title: "Turn on LAN Only Mode",
    why: "Its switch turns green, and the access code shows under it.",
    lanOnly: true,
    shot: {
      ...A,
      ...drawn(ALanOnly, { lanOnly: false }, aLanOnly.lanOnly),
      label: "The LAN Only page, with the LAN Only Mode switch ringed",
    },
  },
  {
    title: "Turn on Developer Mode",
    why: "Under the access code, once LAN Only is on.",
    shot: {
      ...A,
      ...drawn(ALanOnly, { lanOnly: true }, aLanOnly.developer),
      label: "The LAN Only page, with the Developer Mode switch ringed",
    },
  },
  {
    title: "Tick the box, then Enable",
    why: "At the end of Bambu’s notice. The switch turns green.",
    shot: {
      ...A,
      ...drawn(ANotice, {}, aNotice.confirm, aNotice.enable),
      label: "The Important Notice, with the box and Enable ringed",
    },
  },
];

const p1 = (): GuidePart[] => [
  {
    title: "Go to Settings, then WLAN",
    why: "With the arrows beside the screen; OK chooses.",
    lanOnly: true,
    shot: {
      ...P1,
      ...drawn(PSettings, {}, pSettings.tab, pSettings.wlan),
      press: "ok",
      label: "The settings tab, with WLAN chosen and OK ringed",
    },
  },
  {
    title: "Choose LAN Only Mode",
    why: "It says OFF until it is on.",
    lanOnly: true,
    shot: {
      ...P1,
      ...drawn(Wlan, { view: "lan", lanOnly: false }, wlan.lanOnly),
      press: "ok",
      label: "The WLAN page, with LAN Only Mode chosen",
    },
  },
  {
    title: "Choose Yes",
    why: "The printer asks first: Bambu’s cloud stops reaching it.",
    lanOnly: true,
    shot: {
      ...P1,
      ...drawn(Wlan, { view: "lan", lanOnly: false, asking: true }, wlan.yes),
      press: "ok",
      label: "The printer’s question, with Yes ringed",
    },
  },
  {
    title: "Go down to Developer Mode, choose it",
    why: "Under the access code, with the down arrow.",
    shot: {
      ...P1,
      ...drawn(Wlan, { view: "developer", lanOnly: true }, wlan.developer),
      press: "ok",
      label: "The WLAN page scrolled down, with Developer Mode chosen",
    },
  },
  {
    title: "Read to the end, choose Enable",
    why: "Developer Mode then says ON.",
    shot: {
      ...P1,
      ...drawn(PNotice, {}, pNotice.enable),
      press: "ok",
      label: "The end of the Important Notice, with Enable ringed",
    },
  },
];

const x1 = (h2: boolean): GuidePart[] => [
  {
    title: "Tap the nut, then Settings",
    why: "The nut is at the left of the screen.",
    lanOnly: true,
    shot: {
      ...X,
      ...drawn(Setting, { h2 }, setting.tab, setting.settings),
      label: "The settings tab, with the nut and Settings ringed",
    },
  },
  {
    title: "Tap LAN Only",
    why: "Down the list, under Device and Serial Number.",
    lanOnly: true,
    shot: { ...X, ...drawn(List, { h2 }, list.lanOnly), label: "Settings, with LAN Only ringed" },
  },
  {
    title: "Turn on LAN Only, then Confirm",
    why: "If it asks about LAN Mode Liveview, either answer will do.",
    lanOnly: true,
    shot: {
      ...X,
      ...drawn(XLanOnly, { lanOnly: false }, xLanOnly.lanOnly),
      label: "The LAN Only page, with the LAN Only switch ringed",
    },
  },
  {
    title: "Turn on Developer Mode",
    why: "At the bottom of the same page.",
    shot: {
      ...X,
      ...drawn(XLanOnly, { lanOnly: true }, xLanOnly.developer),
      label: "The LAN Only page, with the Developer Mode switch ringed",
    },
  },
  {
    title: "Tick the box, then Enable Developer Mode",
    why: "At the end of Bambu’s notice.",
    shot: {
      ...X,
      ...drawn(XNotice, {}, xNotice.confirm, xNotice.enable),
      label: "The Important Notice, with the box and Enable Developer Mode ringed",
    },
  },
];

/** How LAN Only and Developer Mode are turned on at a printer's own screen. */
export function steps(family: Family): GuidePart[] {
  if (family === "a") return a1();
  if (family === "p1") return p1();
  return x1(family === "h2");
}

/** Where the access code shows. */
export function accessCodeShot(family: Family): GuideShot {
  if (family === "a")
    return {
      ...A,
      ...drawn(ALanOnly, { lanOnly: true, developer: true }, aLanOnly.code),
      label: "The LAN Only page, with the access code and address ringed",
    };
  if (family === "p1")
    return {
      ...P1,
      ...drawn(Wlan, { view: "code", lanOnly: true }, wlan.code),
      label: "The WLAN page, with the access code ringed",
    };
  return {
    ...X,
    ...drawn(XLanOnly, { lanOnly: true, developer: true }, xLanOnly.code),
    label: "The LAN Only page, with the access code ringed",
  };
}

/** A family's steps, with `code` also the one that has the access code noted. */
export function partsFor(family: Family, code: boolean): GuidePart[] {
  const note = {
    title: "Note its access code",
    why: "Eight letters and digits, under LAN Only.",
    shot: accessCodeShot(family),
  };
  return code ? [...steps(family), note] : steps(family);
}
