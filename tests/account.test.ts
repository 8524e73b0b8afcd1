/*
 * Takes one installed application through its life with an account, against services started in
 * the same test process. The test runs in one sequence: sign in, call the command from a terminal,
 * update, restart, sign out. Each stage builds on the one before. Everything lives in one
 * temporary folder that doubles as the home folder, so the second start finds what the first one
 * left. Most outcomes appear some time after their cause, so they are polled with soon() and read
 * from the page, from files on disk or from the services' own records.
 */
import { execFile } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, readlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ClientUpdateState } from "../protocol";
import { allClients, newest } from "../quarn/clients/clients";
import { makersServices } from "../standins/account/service";
import { electron } from "../tools/electron";
import { removeFolder } from "../tools/remove-folder";
import { type Application, openApplication } from "./application";

let folder: string;
let services: Awaited<ReturnType<typeof makersServices>>;
let app: Application;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "quarn-account-"));
  services = await makersServices(join(folder, "account"), { seed: "empty" });
});
// The application closes before the services it talks to, and the folder goes last because both
// were given paths inside it. The question mark covers a start that failed before app was set.
afterEach(async () => {
  await app?.close();
  services.close();
  await removeFolder(folder);
});

/**
 * Tries again for as long as the callback throws or rejects, so a callback has to throw, or fail
 * an expect, to say "not yet". Returning undefined would end the wait.
 */
const soon = <T>(look: () => T | Promise<T>) => vi.waitFor(look);
const kept = (name: string) => join(folder, "quarn", name);
const info = () => soon(() => app.window.evaluate(() => window.quarn.info()));

async function open() {
  const image = join(folder, "quarn.AppImage");
  // With exec, Electron takes over the shell's process instead of running as its child, so the
  // process that was started is the application itself.
  writeFileSync(image, `#!/bin/sh\nexec "${electron()}" "$@"`, { mode: 0o755 });
  const env = {
    ...{ ...services.environment, HOME: folder, XDG_CONFIG_HOME: folder, XDG_DATA_HOME: "" },
    // An image replaces itself when nobody is there.
    ...{ APPIMAGE: image, APPDIR: dirname(electron()) },
  };
  // Both starts use this same folder. On the second, openApplication finds config.json already
  // there and leaves it alone, which is how the sign-in can outlast the restart.
  const data = join(folder, "quarn");
  app = await openApplication({ data, seed: "empty", installed: true, env });
}

/**
 * What the command that the application put into the person's folder says in a terminal, on a computer
 * without Node.
 */
async function quarn(...args: string[]): Promise<string> {
  // This node comes first on the PATH and exits with 127, the shell's code for a command that was
  // not found. A command that relied on Node from the PATH would fail here.
  writeFileSync(join(folder, "node"), "#!/bin/sh\nexit 127", { mode: 0o755 });
  const PATH = `${folder}:${process.env.PATH}`;
  const env = { PATH, HOME: folder, XDG_CONFIG_HOME: folder };
  const { stdout } = await promisify(execFile)(join(folder, ".local/bin/quarn"), args, { env });
  return stdout;
}

/** Signs in on the page that the service shows in a window of its own. */
async function signIn() {
  const page = await soon(() => {
    // Asked again, it is still one sign-in. The page starts anew before it hears how that ended.
    app.window.evaluate(() => window.quarn.signInToAccount("")).catch(() => {});
    const pages = app.window.context().pages();
    const found = pages.find((one) => one.url().startsWith(`${services.origin}/signin/`));
    if (!found) throw new Error("There is no page to sign in on.");
    return found;
  });
  await page.getByLabel("Your name").fill("Robin");
  await page.getByRole("button", { name: "Sign in" }).click();
  await soon(async () => expect(await info()).toMatchObject({ account: true, configured: true }));
}

test("a computer signs in, serves the terminal, updates with the others and signs out", async () => {
  await open();
  await signIn();
  expect(await info()).toMatchObject({ hosting: false, server: services.origin });
  // The walk-through, which had asked for it, goes on.
  await app.window.getByRole("dialog").getByRole("button", { name: "Continue" }).waitFor();
  // The token must not lie in the settings as plain text.
  expect(JSON.parse(readFileSync(kept("config.json"), "utf8")).token).toMatch(/^encrypted:/);

  await app.desktop({ do: "advance", ms: 60_000 });
  await soon(async () => {
    const extension = await app.window.evaluate(() => window.quarn.extension());
    expect(extension).toMatchObject({ kept: services.extension.version, error: "" });
    expect(services.events[0]?.event).toBe("app_opened");
  });

  await soon(async () => {
    const calls = await app.desktop<{ name: string }[]>({ do: "calls" });
    expect(calls.map(({ name }) => name)).toContain("setAsDefaultProtocolClient");
  });
  // Where the image is mounted, it is gone with the application.
  await soon(() => {
    const menu = readFileSync(join(folder, ".local/share/applications/quarn.desktop"), "utf8");
    expect(menu).toContain(`Exec="${join(folder, "quarn.AppImage")}" --ozone-platform=x11 %U`);
    expect(readlinkSync(join(folder, ".local/bin/quarn"))).toBe(kept("lasting/bin/quarn"));
  });

  await soon(() => expect(existsSync(kept("client-api.json"))).toBe(true));
  const account = await quarn("call", "CloudAccountService/GetCloudAccount");
  expect(JSON.parse(account)).toEqual({ handle: "Robin" });

  // Somebody asks for it elsewhere, so nobody is to be disturbed here.
  newest(services.quarn).value = "9.9.9";
  await quarn("call", "ClientService/RequestClientUpdate", '{"operationId":"all"}');
  // The state changes only as time is advanced, so each new attempt below first moves on by
  // another 20 seconds.
  const beat = () => app.desktop({ do: "advance", ms: 20_000 });
  const status = () => allClients(services.quarn)[0]?.update?.state;
  await soon(async () => {
    await beat();
    expect(status()).toBe(ClientUpdateState.DOWNLOADING);
  });
  await app.desktop({ do: "update", event: "downloaded", version: "9.9.9" });
  await soon(async () => {
    await beat();
    expect(status()).toBe(ClientUpdateState.WAITING);
  });
  // A quarter of an hour alone must not set off the restart. After the idle time is set to 600,
  // one more minute is enough.
  await app.desktop({ do: "advance", ms: 15 * 60_000 });
  expect(status()).toBe(ClientUpdateState.WAITING);
  await app.desktop({ do: "set", idle: 10 * 60 });
  await app.desktop({ do: "advance", ms: 60_000 });
  await soon(() => expect(existsSync(kept("client-api.json"))).toBe(false));
  expect(JSON.parse(readFileSync(kept("update-restart.json"), "utf8"))).toEqual({ open: true });
  await app.close();

  await open();
  expect(await info()).toMatchObject({ account: true, configured: true });
  // Not awaited, and a rejection is dropped, because the page may go away during the call. The
  // result is read from info() instead.
  app.window.evaluate(() => window.quarn.signOutOfAccount()).catch(() => {});
  await soon(async () => expect(await info()).toMatchObject({ account: false, hosting: true }));
  expect(allClients(services.quarn)[0]?.revoked).toBe(true);
  await soon(() => expect(existsSync(kept("client-api.json"))).toBe(false));
});
