import type { WebContents } from "electron";
import { ONSHAPE } from "../../bridge/onshape";
import { clock } from "../surroundings";
import { isOnshape } from "./session";

/** How long the form may take to be ready for the password. */
const READY_MS = 20_000;
const LOOK_MS = 200;

export const signInAddress = (email = "") =>
  `${ONSHAPE}/signin${email && `?page=2&email=${encodeURIComponent(email)}`}`;

/**
 * Signs in on Onshape's own page as the person would. Gives whether the form was sent. The password
 * goes to no other page, whichever came up instead.
 */
export async function fill(page: WebContents, password: string): Promise<boolean> {
  const until = clock.elapsed() + READY_MS;
  const soon = async (act: () => Promise<unknown>) => {
    while (clock.elapsed() < until) {
      if (isOnshape(page.getURL()) && (await act())) return true;
      await new Promise<void>((done) => clock.setTimeout(done, LOOK_MS));
    }
    return false;
  };
  try {
    const typed = await soon(() => {
      const given = [new URL(page.getURL()).origin, password];
      return page.executeJavaScript(`(${type})(...${JSON.stringify(given)})`);
    });
    return typed && (await soon(() => page.executeJavaScript(`(${press})()`)));
  } catch {
    return false;
  }
}

// These two run in the page, as their own source text.

function type(origin: string, password: string): boolean {
  // The page may have gone elsewhere since its address was read.
  if (location.origin !== origin) return false;
  const field = document.querySelector<HTMLInputElement>(
    'form[name="osForm"] input[name="password"]',
  );
  if (!field) return false;
  field.focus();
  // Past what the page's own scripts may have put over it, or they would not notice.
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(field, password);
  for (const kind of ["input", "change"]) {
    field.dispatchEvent(new Event(kind, { bubbles: true }));
  }
  return true;
}

function press(): boolean {
  const button = document.querySelector<HTMLButtonElement>(
    'form[name="osForm"] button.os-signin-button:enabled',
  );
  button?.click();
  return Boolean(button);
}
