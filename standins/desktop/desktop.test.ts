/*
 * Bundles the desktop with a small fixture application, starts them as real processes and checks
 * what the shell and its pages can see. One application is opened up front and shared by the tests
 * that need no process of their own, so what a test does to its window or shell lasts into the
 * next unless it is undone. Tests reach in through the browser connection, through functions sent
 * as source into the shell, and through actions posted to the control port. At the end the
 * processes are killed before their common folder is removed.
 */
import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type * as Electron from "electron";
import { type Browser, chromium, type Page } from "playwright-core";
import { rolldown } from "rolldown";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { Fixture } from "./fixture/preload";
import { endWithUs } from "./keeper";

/**
 * This exists only inside the page, so just the functions handed to page.evaluate can use it.
 */
declare const fixture: Fixture;

// Tests that are stopped halfway leave nothing running.
endWithUs();
/**
 * Repeats the check until it stops throwing, for effects that arrive some time after the call that
 * caused them.
 */
const soon = (check: () => unknown) => vi.waitFor(check);

/**
 * What a step given to run receives. seen lives in the shell's process, so a listener set up in
 * one step can leave notes there for a later step to read.
 */
type Shell = typeof Electron & {
  window: Electron.BrowserWindow;
  seen: Record<string, unknown[]>;
};

// Inside the checkout, where the bundles find their packages.
mkdirSync("build", { recursive: true });
const root = mkdtempSync("build/desktop-");
const children: ChildProcess[] = [];

/**
 * Turns one entry into one CommonJS file. With code splitting off, even dynamic imports end up in
 * that file; the packages named as external stay require calls.
 */
async function bundle(input: string, file: string, external: string[]): Promise<void> {
  const made = await rolldown({
    input: `standins/desktop/${input}`,
    platform: "node",
    external: [...external, /^node:/],
    checks: { circularDependency: false },
  });
  await made.write({ file: join(root, "build", file), format: "cjs", codeSplitting: false });
  await made.close();
}

/**
 * Launches that are given the same data name share a folder under root, which two tests rely on:
 * one for handing over to a running application, one for cookies that outlast a restart.
 */
function launch(data: string, ...args: string[]): ChildProcess {
  const program = join(root, "build/desktop/main.cjs");
  const child = spawn(process.execPath, [program, "--data", join(root, data), ...args], {
    stdio: ["ignore", "pipe", "pipe"],
  });
  // Noted at once, so that afterAll also ends a child whose start went wrong.
  children.push(child);
  return child;
}

/**
 * "exit" is not emitted again for a process that has already ended, so its state is looked at
 * first. One killed by a signal has a null exitCode and only its signalCode set, hence both are
 * asked.
 */
const ended = (child: ChildProcess) =>
  new Promise((done) => {
    if (child.exitCode === null && child.signalCode === null) child.once("exit", done);
    else done(child.exitCode);
  });

async function open(data: string) {
  const child = launch(data, "--drive", "--headless");
  let said = "";
  child.stderr?.on("data", (part) => {
    said += part;
  });
  // The program's first line on stdout is JSON with its addresses and secret. If it exits before
  // that, the promise rejects with everything stderr said; an exit after the line changes nothing,
  // as the promise is settled by then.
  const line = await new Promise<string>((resolve, reject) => {
    if (child.stdout) createInterface({ input: child.stdout }).once("line", resolve);
    child.once("exit", (code) => reject(new Error(`It ended with ${code}.\n${said}`)));
  });
  const at = JSON.parse(line);
  const browser: Browser = await chromium.connectOverCDP(at.browser, { noDefaults: true });
  const page = browser
    .contexts()[0]
    ?.pages()
    .find((one) => one.url().endsWith("#window")) as Page;
  // run sends a step as its source text, by way of the page, to the fixture's "run" channel. A
  // step therefore sees no variable or import of these tests: what it needs has to come in as an
  // argument, and arguments and results have to survive the passage through the page.
  return {
    child,
    page,
    browser,
    /** Runs a function in the shell, which gets Electron's modules and the fixture's own things. */
    run: <T, Args extends unknown[]>(step: (shell: Shell, ...args: Args) => T, ...args: Args) =>
      page.evaluate(([source, given]) => fixture.invoke("run", source, ...given), [
        String(step),
        args,
      ] as const) as Promise<Awaited<T>>,
    // The control port replies in JSON in either case, with the action's result or with the text
    // of its error.
    async desktop(action: Record<string, unknown>) {
      const answer = await fetch(at.desktop, {
        method: "POST",
        headers: { authorization: `Bearer ${at.secret}` },
        body: JSON.stringify(action),
      });
      return answer.json();
    },
  };
}

/**
 * The events are dispatched by the browser itself and not made up in the page, so the page gets a
 * real File that has a path on disk.
 */
async function drop(page: Page, file: string): Promise<void> {
  const cdp = await page.context().newCDPSession(page);
  const data = { items: [], files: [file], dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await cdp.send("Input.dispatchDragEvent", { type, x: 300, y: 300, data });
  }
}

let app: Awaited<ReturnType<typeof open>>;
let site: Server;

/** Shows the window with its page as it was at first, whatever was done there since. */
async function begin() {
  // Hiding first makes the show a real change, whether or not the window was visible before.
  await app.run(({ window }) => {
    window.hide();
    window.show();
  });
  // Reloading drops the listeners and globals that earlier tests left in the page, but not what
  // they set up in the shell.
  await app.page.reload();
}

beforeAll(async () => {
  await Promise.all([
    bundle("fixture/preload.ts", "shell/preload.cjs", ["electron"]),
    bundle("fixture/main.ts", "shell/main.cjs", ["electron"]),
    bundle("main.ts", "desktop/main.cjs", ["playwright-core"]),
  ]);
  mkdirSync(join(root, "build/pages"));
  copyFileSync("standins/desktop/fixture/index.html", join(root, "build/pages/index.html"));
  writeFileSync(join(root, "package.json"), '{ "name": "fixture", "version": "1.2.3" }');
  // The site puts the Cookie header it received into the title, so the page or the answer's text
  // tells which cookies were sent. "/moved" sets hop and leads on to "/", which shows whether a
  // cookie set during a redirect is sent with the next request. Port 0 has the system pick a free
  // port, read later from site.address().
  site = createServer((request, response) => {
    const { cookie = "none" } = request.headers;
    if (request.url === "/moved") response.writeHead(302, { location: "/", "set-cookie": "hop=1" });
    else response.setHeader("content-type", "text/html");
    response.end(`<title>${cookie}</title>`);
  }).listen(0, "127.0.0.1");
  app = await open("data");
});

afterAll(async () => {
  site.close();
  for (const child of children) child.kill("SIGTERM");
  // A process that still runs could write into the folder while it is being removed, so all of
  // them have to end first.
  await Promise.all(children.map(ended));
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
});

test("what crosses the bridge is cloned, and failures are worded as Electron words them", async () => {
  const { page } = app;
  const echoed = await page.evaluate(async () => {
    const shared = { name: "bed" };
    // A view of the two middle bytes of a buffer of four; just [2, 3] may come back and not the
    // whole buffer.
    const bytes = new Uint8Array([1, 2, 3, 4]).subarray(1, 3);
    // Structured cloning keeps a Map, a Date and undefined, and an object passed twice arrives as
    // one object seen twice. JSON would lose all of this.
    const [[map, one, two, back, nothing]] = (await fixture.invoke("echo", [
      new Map([[1, new Date(5)]]),
      shared,
      shared,
      bytes,
      undefined,
    ])) as [[Map<number, Date>, object, object, Uint8Array, undefined]];
    return [map.get(1)?.getTime(), one === two, back instanceof Uint8Array, [...back], nothing];
  });
  expect(echoed).toEqual([5, true, true, [2, 3], undefined]);

  // A Proxy cannot be cloned, so wrapped makes the call fail on its way out, before a handler is
  // reached.
  const failure = (channel: string, wrapped = false) =>
    page.evaluate(
      ([channel, wrapped]) =>
        fixture
          .invoke(channel, wrapped ? { inner: new Proxy({}, {}) } : 1)
          .then(String, (error: Error) => error.message),
      [channel, wrapped] as const,
    );
  expect(await failure("fail")).toBe("Error invoking remote method 'fail': Error: it did not work");
  expect(await failure("none")).toBe(
    "Error invoking remote method 'none': Error: No handler registered for 'none'",
  );
  // Here evaluate itself rejects: invoke throws at once, before there is a promise whose failure
  // could be turned into a message.
  await expect(failure("echo", true)).rejects.toThrow("could not be cloned");
});

test("a page hears what the shell sends until it no longer listens", async () => {
  const { page, run } = app;
  await page.evaluate(() => {
    const heard: unknown[] = [];
    // The page stops listening from within its own listener, at the second message, while the
    // shell sends three in a row.
    const leave = fixture.on("news", (...news) => {
      heard.push(...news);
      if (heard.length === 2) leave();
    });
    Object.assign(window, { heard });
  });
  await run(({ window }) => {
    for (const news of ["first", "second", "third"]) window.webContents.send("news", news);
  });
  const heard = () => page.evaluate(() => Reflect.get(window, "heard"));
  await soon(async () => expect(await heard()).toEqual(["first", "second"]));
});

test("a page reads and sends through its scheme while many calls are held, and may give up", async () => {
  const { page, run } = app;
  const answers = await page.evaluate(async () => {
    const stop = new AbortController();
    const first = async () => {
      const response = await fetch("api://quarn/endless", { signal: stop.signal });
      const part = await response.body?.getReader().read();
      return new TextDecoder().decode(part?.value);
    };
    // Browsers usually allow about six HTTP/1.1 connections to a host. Forty answers held open at
    // once show that the scheme has no such limit, and the PUT that follows must still get
    // through.
    const held = await Promise.all(Array.from({ length: 40 }, first));
    const sent = await fetch("api://quarn/echo?x=1", {
      method: "PUT",
      headers: { "x-name": "part" },
      body: new Blob([new Uint8Array(3_000_000)]),
    });
    const size = (await sent.arrayBuffer()).byteLength;
    stop.abort();
    // An image that failed to load has a naturalWidth of 0, so the 7 expected below also proves
    // that the picture arrived.
    const picture = document.images[0]?.naturalWidth;
    // The set folds forty equal parts into one, so a single "first" says that every held call got
    // the same beginning.
    return [[...new Set(held)], sent.status, sent.headers.get("x-named"), sent.url, size, picture];
  });
  expect(answers).toEqual([["first"], 201, "part", "api://quarn/echo?x=1", 3_000_000, 7]);
  // Giving up cancels the body and never the request's own signal.
  await soon(async () =>
    expect(await run(({ seen }) => seen.cancelled)).toEqual(Array(40).fill(false)),
  );
  await expect(page.evaluate(() => fetch("http://127.0.0.1:9/"))).rejects.toThrow(
    "Failed to fetch",
  );
});

test("a page of another session reaches nothing by the scheme", async () => {
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  const reached = await app.run(async ({ BrowserWindow }, address) => {
    const window = new BrowserWindow({ show: false, webPreferences: { partition: "elsewhere" } });
    await window.loadURL(address);
    // Both ways are tried because cross-origin rules alone could stop the fetch, whereas a page
    // may show images from elsewhere. Only a scheme that is not served to this session fails both.
    const reached = await window.webContents.executeJavaScript(`Promise.all([
      fetch("api://quarn/echo").then(() => true, () => false),
      new Promise((done) => {
        const picture = new Image();
        picture.onload = () => done(true);
        picture.onerror = () => done(false);
        picture.src = "api://quarn/picture";
      }),
    ])`);
    window.close();
    return reached;
  }, address);
  expect(reached).toEqual([false, false]);
});

test("the scheme's handler answers every time, also what a browser might keep", async () => {
  const last = await app.page.evaluate(async () => {
    let answer = "";
    // The same address is asked for forty times and the last answer has to be "40". An answer
    // taken from a cache would leave the count behind.
    for (let time = 0; time < 40; time++)
      answer = await (await fetch("api://quarn/lasting")).text();
    return answer;
  });
  expect(last).toBe("40");
});

test("the shell decides whether a page leaves, opens windows or is closed", async () => {
  await begin();
  const { page, run } = app;
  // Each handler notes what it was asked and then refuses it, so seen.asked holds the requests in
  // the order in which they reached the shell.
  await run(({ window, seen }) => {
    seen.asked = [];
    window.webContents.on("will-navigate", (event) => {
      event.preventDefault();
      seen.asked?.push(event.url);
    });
    window.webContents.setWindowOpenHandler(({ url }) => {
      seen.asked?.push(url);
      return { action: "deny" };
    });
    window.on("close", (event) => {
      event.preventDefault();
      seen.asked?.push("close");
      window.hide();
    });
  });
  await page.evaluate(() => {
    location.href = "https://example.com/away";
  });
  // After the reload in begin no listener of the page takes the drop, so the browser tries to open
  // the file in place of the page. That is why it shows up as a navigation to a file address.
  await drop(page, "/dropped.stl");
  await page.getByText("Elsewhere").click();
  expect(await page.evaluate(() => window.open("https://example.com/opened"))).toBeNull();
  await run(({ window }) => window.close());
  expect(await run(({ seen }) => seen.asked)).toEqual([
    "https://example.com/away",
    "file:///dropped.stl",
    "https://example.com/elsewhere",
    "https://example.com/opened",
    "close",
  ]);
  // The close was prevented, so the window still exists, and it is invisible because the handler
  // hid it.
  expect(await run(({ window }) => [window.isDestroyed(), window.isVisible()])).toEqual([
    false,
    false,
  ]);
  expect(page.url()).toMatch(/index\.html#window$/);
  await run(({ window }) => {
    // With this listener in place the shared window could not be closed for the rest of the run.
    window.removeAllListeners("close");
    window.show();
  });
});

test("a page knows whether it is seen and focused, and draws only then", async () => {
  await begin();
  const { page, run, desktop } = app;
  const stand = () => page.evaluate(() => [document.visibilityState, document.hasFocus()]);
  const stands = (...expected: unknown[]) =>
    soon(async () => expect(await stand()).toEqual(expected));
  await stands("visible", true);
  await page.evaluate(() => {
    const heard: string[] = [];
    Object.assign(window, { heard });
    for (const type of ["focus", "blur"]) window.addEventListener(type, () => heard.push(type));
    document.addEventListener("visibilitychange", () => heard.push(document.visibilityState));
  });
  await desktop({ do: "blur", page: "window" });
  await desktop({ do: "hide", page: "window" });
  await stands("hidden", false);
  await page.evaluate(() => {
    requestAnimationFrame(() => Reflect.get(window, "heard").push("drawn"));
  });
  await run(({ window }) => window.show());
  await stands("visible", true);
  const heard = () => page.evaluate((): string[] => Reflect.get(window, "heard"));
  // "drawn" is the last entry expected, so the order is compared only once the list is complete.
  await soon(async () => expect(await heard()).toContain("drawn"));
  // Focus events are left out because their place among the others is not part of what is checked.
  const order = (await heard()).filter((one) => one !== "focus");
  expect(order).toEqual(["blur", "hidden", "visible", "drawn"]);
  await desktop({ do: "hide", page: "window" });
  await stands("hidden", false);
  await page.reload();
  expect(await stand()).toEqual(["hidden", false]);
});

test("dropped and chosen files have their paths", async () => {
  const { page } = app;
  // root is relative to the checkout, while the page is told absolute paths, so the expected path
  // is made absolute too.
  const file = join(process.cwd(), root, "package.json");
  await page.evaluate(() => {
    const paths: string[] = [];
    Object.assign(window, { paths });
    const take = (files?: FileList | null) =>
      paths.push(...Array.from(files ?? [], (one) => fixture.pathForFile(one)));
    // A page that does not prevent the default of "dragover" is no drop target, and its "drop"
    // listener would not run.
    window.addEventListener("dragover", (event) => event.preventDefault());
    window.addEventListener("drop", (event) => {
      event.preventDefault();
      take(event.dataTransfer?.files);
    });
    window.addEventListener("change", (event) => take((event.target as HTMLInputElement).files));
  });
  // The file input is looked up through the protocol because setFileInputFiles takes the element's
  // remote object, and that way no file dialog opens.
  const cdp = await page.context().newCDPSession(page);
  const expression = "document.querySelector('input[type=file]')";
  const { result } = await cdp.send("Runtime.evaluate", { expression });
  await cdp.send("DOM.setFileInputFiles", { files: [file], objectId: result.objectId });
  await drop(page, file);
  // The path is there twice, first from the input's "change" and then from the drop.
  await soon(async () =>
    expect(await page.evaluate(() => Reflect.get(window, "paths"))).toEqual([file, file]),
  );
});

test("menu shortcuts run when the page has no use for the keys", async () => {
  const { page, run, desktop } = app;
  await run(({ Menu, seen }) => {
    seen.chosen = [];
    const item = (label: string, accelerator: string) => ({
      label,
      accelerator,
      click: () => seen.chosen?.push(label),
    });
    const submenu = [item("Undo", "CmdOrCtrl+Z"), item("Queue", "Shift+CmdOrCtrl+2")];
    Menu.setApplicationMenu(Menu.buildFromTemplate([{ label: "View", submenu }]));
  });
  const words = page.getByLabel("Words");
  await words.fill("typed");
  await page.evaluate(() => {
    // On a US keyboard Shift+2 types "@", so this listener claims the very keys that Queue has as
    // its shortcut.
    window.addEventListener("keydown", (event) => {
      if (event.key === "@") event.preventDefault();
    });
  });
  // The press is repeated along with the check, as the first may come before the new menu has
  // taken effect. Several Undo entries do no harm, since one is enough for toContain.
  await soon(async () => {
    await words.press("Control+z");
    expect(await run(({ seen }) => seen.chosen)).toContain("Undo");
  });
  await words.press("Control+Shift+@");
  expect(await words.inputValue()).toBe("typed");
  // This goes by the item's path in the menu and presses no key, so the page's claim on "@" has no
  // say in it.
  await desktop({ do: "menu", item: "View/Queue" });
  expect(await run(({ seen }) => seen.chosen?.at(-1))).toBe("Queue");
});

test("a window keeps to its limits and tells how it stands", async () => {
  const stood = await app.run(({ BrowserWindow }) => {
    // The limits apply at creation and afterwards: 900 by 50 becomes 400 by 100, and the later 100
    // by 300 becomes 200 by 300.
    const limits = { minWidth: 200, maxWidth: 400, minHeight: 100 };
    const window = new BrowserWindow({
      show: false,
      x: 5,
      y: 6,
      width: 900,
      height: 50,
      ...limits,
    });
    const heard: string[] = [];
    for (const event of ["move", "resize", "minimize", "restore"] as const) {
      window.on(event as "move", () => heard.push(event));
    }
    const sizes = [window.getSize()];
    window.setSize(100, 300);
    // The window already stands at 5, 6, so this call tells nothing; only the one to 7, 8 adds a
    // "move".
    window.setPosition(5, 6);
    window.setPosition(7, 8);
    window.minimize();
    // The methods are taken off the window and called bare, so they have to work without their
    // this.
    const { isMinimized, getPosition } = window;
    sizes.push(window.getSize(), getPosition());
    const stood = [isMinimized(), BrowserWindow.fromWebContents(window.webContents) === window];
    window.restore();
    window.destroy();
    return { sizes, stood, heard };
  });
  expect(stood).toEqual({
    sizes: [
      [400, 100],
      [200, 300],
      [7, 8],
    ],
    stood: [true, true],
    heard: ["resize", "move", "minimize", "restore"],
  });
});

test("what is not supported is refused by name", async () => {
  const refused = await app.run(({ app, BrowserWindow, window }) =>
    [
      () => app.getFileIcon("x"),
      () => app.on("gpu-info-update", () => {}),
      () => window.webContents.print(),
      () => new BrowserWindow({ kiosk: true }),
      () => new BrowserWindow({ webPreferences: { nodeIntegration: true } }),
    ].map((attempt) => {
      // If an attempt is not refused, the text of its result lands in the list and the comparison
      // below fails.
      try {
        return String(attempt());
      } catch (error) {
        return (error as Error).message.replace("The desktop stand-in does not support ", "");
      }
    }),
  );
  expect(refused).toEqual([
    "app.getFileIcon.",
    'the event "gpu-info-update" of app.',
    "webContents.print.",
    "the option kiosk of BrowserWindow.",
    "nodeIntegration.",
  ]);
});

test("a later launch hands over what it was started with, and ends", async () => {
  // It gets the data folder of the shared application, which is still running. So it passes on its
  // arguments, without --data and its value, and exits with 0.
  const later = launch("data", "quarn://queue", "part.stl");
  expect(await ended(later)).toBe(0);
  expect(await app.run(({ seen }) => seen.launches)).toEqual([
    { launch: ["quarn://queue", "part.stl"] },
  ]);
});

test("a session's requests share its cookies, which last when they have a date", async () => {
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  // A folder of its own, because this application is stopped and started again on the same data.
  const first = await open("cookies");
  const found = await first.run(async ({ session, net, BrowserWindow }, address) => {
    const own = session.fromPartition("persist:site");
    const set: string[] = [];
    own.cookies.on("changed", (_event, { name }, _cause, removed) =>
      set.push(`${name} ${removed}`),
    );
    // Electron counts this date in seconds, not milliseconds. login gets a thousand seconds and so
    // outlasts the restart, while hop has no date and goes with the session.
    const expirationDate = Date.now() / 1000 + 1000;
    await own.cookies.set({ url: address, name: "login", value: "kept", expirationDate });
    const watched: unknown[] = [];
    const ours = { urls: [`${address}*`] };
    // A request waits until go is called, so requests that are only watched need the empty answer
    // as well.
    own.webRequest.onBeforeRequest(ours, ({ method, uploadData }, go) => {
      if (method === "POST") watched.push(String(uploadData[0]?.bytes));
      go({});
    });
    own.webRequest.onCompleted(ours, ({ url, statusCode }) => watched.push([url, statusCode]));
    const window = new BrowserWindow({ show: false, webPreferences: { session: own } });
    const titled = new Promise((done) =>
      window.once("page-title-updated", (event, title) => {
        event.preventDefault();
        done(title);
      }),
    );
    await window.loadURL(`${address}moved`);
    const title = await window.webContents.executeJavaScript("document.title");
    // Preventing the event keeps the window's own title empty, though the event still carries the
    // title of the page.
    if (window.getTitle() !== "" || (await titled) !== title) throw new Error("its title changed");
    await window.webContents.executeJavaScript(
      "fetch('/', { method: 'POST', body: 'typed' }).then((answer) => answer.text())",
    );
    const answer = await own.fetch(address);
    const refused = await own.fetch("http://127.0.0.1:1/").catch((error: Error) => error.message);
    // net.fetch uses the default session, which has none of these cookies, so the site answers
    // "none".
    const without = await net.fetch(address);
    const stopped = await own
      .fetch(`${address}moved`, { redirect: "manual" })
      .catch((error: Error) => error.message);
    // Electron keeps one listener for each of these events, so this replaces the one above. A
    // request it cancels never reaches the site and is reported to onErrorOccurred.
    own.webRequest.onBeforeRequest({ urls: ["*://*/blocked*"] }, (_details, go) =>
      go({ cancel: true }),
    );
    own.webRequest.onErrorOccurred(({ url, error }) => watched.push([url, error]));
    await window.webContents.executeJavaScript("fetch('/blocked?x').catch(() => {})");
    window.destroy();
    return [title, await answer.text(), await without.text(), refused, stopped, watched, set];
  }, address);
  // In the list of what was watched, the redirect has no entry of its own, only the address it led
  // to. The POST gives its body and then its completion; the session's own fetches add nothing.
  expect(found).toEqual([
    "login=kept; hop=1",
    "<title>login=kept; hop=1</title>",
    "<title>none</title>",
    "net::ERR_CONNECTION_REFUSED",
    "Redirect was cancelled",
    [
      [address, 200],
      "typed",
      [address, 200],
      [`${address}blocked?x`, "net::ERR_BLOCKED_BY_CLIENT"],
    ],
    ["login false", "hop false"],
  ]);
  first.child.kill("SIGTERM");
  // Started while the first still runs, the second would hand over to it and end, as in the test
  // above.
  await ended(first.child);
  const second = await open("cookies");
  const kept = await second.run(async ({ session }) => {
    const { cookies } = session.fromPartition("persist:site");
    const names = async (filter: Electron.CookiesGetFilter) =>
      (await cookies.get(filter)).map(({ name }) => name);
    return [await names({}), await names({ domain: "127.0.0.1" }), await names({ name: "hop" })];
  });
  expect(kept).toEqual([["login"], ["login"], []]);
});

test("nothing outside this computer is called", async () => {
  const failures = await app.run(async ({ net, session, BrowserWindow }) => {
    const address = "https://outside.invalid/";
    // Electron's calls give the reason in the message. Node's fetch wraps it in a general error
    // and keeps the code in its cause.
    const why = ({ message }: Error) => message;
    const cause = ({ cause }: Error) => (cause as { code: string }).code;
    const window = new BrowserWindow({ show: false });
    const tries = [
      net.fetch(address),
      net.fetch(address, { credentials: "omit" }),
      session.fromPartition("apart").fetch(address),
      window.loadURL(address),
    ];
    // Everything is awaited before the window is destroyed, as destroying it earlier would cut its
    // load short and change the reason.
    const said = await Promise.all([
      ...tries.map((one) => (one as Promise<unknown>).catch(why)),
      fetch(address).catch(cause),
      fetch("http://192.0.2.1/").catch(cause),
    ]);
    window.destroy();
    return said;
  });
  // A name that was looked up would be said not to be found.
  expect(failures).toEqual([
    ...Array(3).fill("net::ERR_INTERNET_DISCONNECTED"),
    expect.stringMatching(/^ERR_(EMPTY_RESPONSE|TUNNEL_CONNECTION_FAILED)/),
    "ENETUNREACH",
    "ENETUNREACH",
  ]);
});

test.concurrent.each(["SIGTERM", "SIGKILL", "browser"])(
  "nothing is left behind after %s",
  async (end) => {
    const { child, run, browser } = await open(`end-${end}`);
    const helper = await run(({ window }) => {
      // A step arrives as source text and cannot use the spawn imported here, so it fetches the
      // module itself.
      const { spawn } = process.getBuiltinModule("node:child_process");
      window.setTitle("busy");
      return spawn("sleep", ["1000"]).pid;
    });
    const listed = () => execFileSync("ps", ["-eo", "pid,args"], { encoding: "utf8" }).split("\n");
    // The helper's command line does not hold the data folder, so it is found by its process id.
    // The spaces keep 412 from matching 4123.
    const left = () =>
      listed().filter(
        (line) => line.includes(`${root}/end-${end}`) || line.includes(` ${helper} `),
      );
    // Shows that the search does find the processes while they run; otherwise an empty list at the
    // end would prove nothing.
    expect(left().length).toBeGreaterThan(2);
    if (end === "browser")
      await (await browser.newBrowserCDPSession()).send("Browser.crash").catch(() => {});
    else child.kill(end as NodeJS.Signals);
    // In the "browser" case nobody signals the shell, which has to end by itself once its browser
    // is gone.
    await ended(child);
    await soon(() => expect(left()).toEqual([]));
  },
);
