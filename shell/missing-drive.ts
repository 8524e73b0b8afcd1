/*
 * Turns a missing drive into an HTTP answer, and such an answer back into an error. `away` puts
 * the drive's name into the AWAY header of both its forms, and `awayFrom` reads it there, but only
 * at status 503. So the picture, which goes out with 200, does not become an `Away` again.
 */
import { driveHeader, driveName } from "../bridge/drive-name";
import { AWAY } from "../bridge/headers";

/** A file lies on a drive that is not connected. */
export class Away extends Error {
  constructor(readonly drive: string) {
    super(`On ${drive}, which is not connected`);
  }
}

/** The failure that an answer stands for when its file lies on a drive that is not connected. */
export function awayFrom(answer: Response): Away | undefined {
  const drive = answer.status === 503 && answer.headers.get(AWAY);
  return drive ? new Away(driveName(drive)) : undefined;
}

export const wantsPicture = ({ headers }: Request) =>
  headers.get("Sec-Fetch-Dest") === "image" || !!headers.get("Accept")?.startsWith("image/");

export function away(drive: string, picture: boolean): Response {
  // Neither form may be stored, or it could still be shown once the drive is back.
  const headers = { [AWAY]: driveHeader(drive), "Cache-Control": "no-store" };
  return picture
    ? new Response(awayPicture(drive), { headers: { ...headers, "Content-Type": "image/svg+xml" } })
    : new Response(new Away(drive).message, { status: 503, headers });
}

function awayPicture(drive: string): string {
  // One pass over the name, so the ampersand in a new `&#60;` is not escaped again. Without this,
  // a `<` in a name would break the SVG.
  const name = drive.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
  return `<svg xmlns="http://www.w3.org/2000/svg" width="240" height="180" viewBox="0 0 240 180">
<style>
  svg { opacity: 0.45 }
  g { fill: none; stroke: #000; stroke-width: 3; stroke-linecap: round }
  circle, text { fill: #000; stroke: none }
  text { font-family: system-ui, sans-serif; text-anchor: middle }
  @media (prefers-color-scheme: dark) {
    svg { opacity: 0.55 }
    g { stroke: #fff }
    circle, text { fill: #fff }
  }
</style>
<g>
  <rect x="80" y="56" width="80" height="36" rx="8"/>
  <circle cx="145" cy="74" r="3"/>
  <path d="M88 104 152 44"/>
</g>
<text x="120" y="130" font-size="13">On ${name}</text>
<text x="120" y="148" font-size="11">not connected</text>
</svg>`;
}
