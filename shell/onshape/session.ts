import { type Cookie, type Session, session } from "electron";
import { ONSHAPE } from "../../bridge/onshape";
import { denyPermissions } from "../sign-in-page";
import { clock } from "../surroundings";

const KEEP_DAYS = 30;

/** Onshape's hosts all belong to the one its own site is in. */
const DOMAIN = new URL(ONSHAPE).hostname.split(".").slice(-2).join(".");

const inDomain = (host: string) => host === DOMAIN || host.endsWith(`.${DOMAIN}`);

/** Whether an address is one of Onshape's, reached safely. */
export function isOnshape(address: string): boolean {
  try {
    const { protocol, hostname } = new URL(address);
    return protocol === "https:" && inDomain(hostname);
  } catch {
    return false;
  }
}

let made: Session | undefined;

/** Where the person is signed in to Onshape, apart from the application's own pages. */
export function onshapeSession(): Session {
  if (made) return made;
  made = session.fromPartition("persist:onshape");
  denyPermissions(made);
  keepCookies(made);
  return made;
}

/** Onshape's login would end with the application: its cookies are given a date to last until. */
function keepCookies({ cookies }: Session) {
  const keep = (cookie: Cookie) => {
    const { name, value, path = "/", secure, httpOnly, sameSite } = cookie;
    const host = (cookie.domain ?? "").replace(/^\./, "");
    if (!cookie.session || !inDomain(host)) return;
    const expirationDate = clock.now() / 1000 + KEEP_DAYS * 24 * 60 * 60;
    cookies
      .set({
        url: `https://${host}${path}`,
        name,
        value,
        path,
        secure,
        httpOnly,
        sameSite,
        expirationDate,
        ...(!cookie.hostOnly && { domain: cookie.domain }),
      })
      .catch(() => {});
  };
  cookies.on("changed", (_event, cookie, _cause, removed) => {
    if (!removed) keep(cookie);
  });
  cookies.get({}).then(
    (all) => all.forEach(keep),
    () => {},
  );
}
