import type { Family } from "../families";
import { a1Code, a1Steps } from "./a1";
import { p1Code, p1Steps } from "./p1";
import type { GuidePart, GuideShot } from "./shots";
import { x1Code, x1Steps } from "./x1";

export const lanOnlyMeans =
  "With LAN Only on, Bambu’s cloud and the Handy app stop reaching the printer. Bambu Studio on this network still works.";

/** How LAN Only and Developer Mode are turned on at a printer's own screen. */
export function steps(family: Family): GuidePart[] {
  if (family === "a") return a1Steps();
  if (family === "p1") return p1Steps();
  return x1Steps(family === "h2");
}

/** Where the access code shows. */
export function accessCodeShot(family: Family): GuideShot {
  if (family === "a") return a1Code();
  return family === "p1" ? p1Code() : x1Code();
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
