/*
 * Builds the sign-in page and the list of documents as HTML. The sign-in function is put into its
 * page as source text and runs in the browser, so it can use nothing from this module. There it
 * gathers what is typed, posts it as JSON, and either moves on to the documents or tells what is
 * still wanted.
 */
import { escaped, webPage } from "../web-page";

/** What the sign-in page does; runs there as its own source text. */
function signInPage(): void {
  const form = document.forms.namedItem("osForm");
  const said = document.querySelector("output");
  const button = form?.querySelector("button");
  if (!form || !said || !button) return;
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  // An address filled in beforehand counts as typed, so the password alone is then enough to
  // enable the button.
  const typed: Record<string, string> = { email: field("email").value };

  // Like a page made with a toolkit, it takes only what comes by the field's own setter and an event.
  for (const name of ["email", "password", "totp"]) {
    const input = field(name);
    const own = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value");
    // Holds the last value taken or assigned by script. After `input.value = "x"` it is already
    // "x", so the event that follows changes nothing; the prototype's setter, or real typing,
    // passes it by and is noticed.
    let known = input.value;
    Object.defineProperty(input, "value", {
      get: () => own?.get?.call(input),
      set(value) {
        known = value;
        own?.set?.call(input, value);
      },
    });
    input.addEventListener("input", () => {
      if (input.value === known) return;
      known = input.value;
      typed[name] = known;
      button.disabled = !typed.email || !typed.password;
    });
  }

  form.addEventListener("submit", async (event) => {
    event.preventDefault();
    button.disabled = true;
    const answer = await fetch("/api/v10/users/session", {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify(typed),
    });
    // Left half read, the request would count as failed.
    await answer.text();
    if (answer.ok) return location.assign("/documents");
    button.disabled = false;
    // A refusal without this header means wrong credentials. `typed` is kept, so once the code is
    // entered the next submit sends all three values.
    const wanted = answer.headers.get("WWW-Authenticate");
    if (wanted === "OTP") field("totp").hidden = false;
    said.textContent =
      wanted === "OTP"
        ? "Type the code your other device shows."
        : wanted === "RECAPTCHA"
          ? "Show that you are a person."
          : "The email or the password is wrong.";
  });
}

export const signIn = (email: string, hint: string) =>
  webPage(
    "Sign in",
    `<h1>Sign in</h1>
<p>This page stands in for Onshape's own. ${escaped(hint)}</p>
<form name="osForm">
  <input name="email" type="email" autocomplete="off" aria-label="Email" placeholder="Email" value="${escaped(email)}">
  <input name="password" type="password" autocomplete="off" aria-label="Password" placeholder="Password">
  <input name="totp" inputmode="numeric" autocomplete="off" aria-label="Code" placeholder="Code" hidden>
  <button class="os-signin-button" disabled>Sign in</button>
  <output></output>
</form>
<script>(${signInPage})()</script>`,
  );

export const documents = (names: string[]) =>
  webPage(
    "Documents",
    `<h1>Documents</h1><ul>${names.map((one) => `<li>${escaped(one)}</li>`)}</ul>`,
  );
