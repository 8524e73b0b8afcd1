/*
 * Builds the guide for the P1 family, whose screen is worked with keys: each of the five steps
 * names OK as the key to press. Most of the pictures reuse the WLAN drawing, and its props carry
 * the progress: LAN Only off, then the question, then LAN Only on with the page scrolled down.
 */
import { P1 } from "../screens/frame";
import Notice, { at as notice } from "../screens/p1/Notice.svelte";
import Settings, { at as settings } from "../screens/p1/Settings.svelte";
import Wlan, { at as wlan } from "../screens/p1/Wlan.svelte";
import { drawn, type GuidePart, type GuideShot } from "./shots";

/**
 * Choosing LAN Only Mode and answering Yes are separate parts, both flagged lanOnly, so a guide
 * that starts with LAN Only on skips the question too and opens at index 3.
 */
export const p1Steps = (): GuidePart[] => [
  {
    title: "Go to Settings, then WLAN",
    why: "With the arrows beside the screen; OK chooses.",
    lanOnly: true,
    shot: {
      ...P1,
      ...drawn(Settings, {}, settings.tab, settings.wlan),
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
      ...drawn(Notice, {}, notice.enable),
      press: "ok",
      label: "The end of the Important Notice, with Enable ringed",
    },
  },
];

/**
 * It names no key, as the code is only read here.
 */
export const p1Code = (): GuideShot => ({
  ...P1,
  ...drawn(Wlan, { view: "code", lanOnly: true }, wlan.code),
  label: "The WLAN page, with the access code ringed",
});
