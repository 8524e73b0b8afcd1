/*
 * Builds the guide for the A1 family: five parts from the home screen to Developer Mode, and a
 * separate picture of the access code. Each picture lays a drawing, its props and its marks over
 * the canvas fields of A, then adds a label. The props set the switches as a person would find
 * them at that moment.
 */
import Home, { at as home } from "../screens/a1/Home.svelte";
import LanOnly, { at as page } from "../screens/a1/LanOnly.svelte";
import Notice, { at as notice } from "../screens/a1/Notice.svelte";
import Settings, { at as settings } from "../screens/a1/Settings.svelte";
import { A } from "../screens/frame";
import { drawn, type GuidePart, type GuideShot } from "./shots";

/**
 * The parts flagged lanOnly must stay together at the front. Guide opens at the first part without
 * the flag, here index 3, when LAN Only is already on.
 */
export const a1Steps = (): GuidePart[] => [
  {
    title: "Tap Setting",
    why: "On the home screen.",
    lanOnly: true,
    shot: {
      ...A,
      ...drawn(Home, {}, home.setting),
      label: "The home screen, with Setting ringed",
    },
  },
  {
    title: "Go to page 3, tap LAN Only Mode",
    why: "The arrows at the right turn the pages.",
    lanOnly: true,
    shot: {
      ...A,
      ...drawn(Settings, {}, settings.down, settings.lanOnly),
      label: "Settings, page 3 of 4, with the down arrow and LAN Only Mode ringed",
    },
  },
  {
    title: "Turn on LAN Only Mode",
    why: "Its switch turns green, and the access code shows under it.",
    lanOnly: true,
    shot: {
      ...A,
      ...drawn(LanOnly, { lanOnly: false }, page.lanOnly),
      label: "The LAN Only page, with the LAN Only Mode switch ringed",
    },
  },
  {
    title: "Turn on Developer Mode",
    why: "Under the access code, once LAN Only is on.",
    shot: {
      ...A,
      ...drawn(LanOnly, { lanOnly: true }, page.developer),
      label: "The LAN Only page, with the Developer Mode switch ringed",
    },
  },
  {
    title: "Tick the box, then Enable",
    why: "At the end of Bambu’s notice. The switch turns green.",
    shot: {
      ...A,
      ...drawn(Notice, {}, notice.confirm, notice.enable),
      label: "The Important Notice, with the box and Enable ringed",
    },
  },
];

/**
 * partsFor adds this as a sixth part when the code is wanted.
 */
export const a1Code = (): GuideShot => ({
  ...A,
  ...drawn(LanOnly, { lanOnly: true, developer: true }, page.code),
  label: "The LAN Only page, with the access code and address ringed",
});
