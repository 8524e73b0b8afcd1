/*
 * Builds the guide for the X1 and H2 families, which share their steps and texts. The h2 flag
 * reaches just the first two drawings, the settings tab and the list; the LAN Only page and the
 * notice are drawn alike for both. As in the other families, the three parts flagged lanOnly come
 * first, so Guide can skip them by opening at index 3.
 */
import { X } from "../screens/frame";
import LanOnly, { at as page } from "../screens/x1/LanOnly.svelte";
import List, { at as list } from "../screens/x1/List.svelte";
import Notice, { at as notice } from "../screens/x1/Notice.svelte";
import Setting, { at as setting } from "../screens/x1/Setting.svelte";
import { drawn, type GuidePart, type GuideShot } from "./shots";

/** The H2D's screen differs a little. */
export const x1Steps = (h2: boolean): GuidePart[] => [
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
      ...drawn(LanOnly, { lanOnly: false }, page.lanOnly),
      label: "The LAN Only page, with the LAN Only switch ringed",
    },
  },
  {
    title: "Turn on Developer Mode",
    why: "At the bottom of the same page.",
    shot: {
      ...X,
      ...drawn(LanOnly, { lanOnly: true }, page.developer),
      label: "The LAN Only page, with the Developer Mode switch ringed",
    },
  },
  {
    title: "Tick the box, then Enable Developer Mode",
    why: "At the end of Bambu’s notice.",
    shot: {
      ...X,
      ...drawn(Notice, {}, notice.confirm, notice.enable),
      label: "The Important Notice, with the box and Enable Developer Mode ringed",
    },
  },
];

/**
 * It takes no h2 flag: accessCodeShot falls back to it for both families, and LanOnly is drawn
 * without that flag in the steps as well.
 */
export const x1Code = (): GuideShot => ({
  ...X,
  ...drawn(LanOnly, { lanOnly: true, developer: true }, page.code),
  label: "The LAN Only page, with the access code ringed",
});
