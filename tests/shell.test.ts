/*
 * Tests what lies around the page: windows, tray and menu, launches that meet a running
 * application, the end of the server program, updates, and joining another quarn. Tests that need
 * an application open one themselves, and a new folder is made before each test and removed after
 * it. app.desktop plays the desktop's part and tells the windows' states and the calls made, while
 * code run inside the page reaches the shell through window.quarn. Where the order of endings
 * matters, a shell script takes the server program's place and leaves files behind that show how
 * far it got.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { createInterface } from "node:readline";
import { pathToFileURL } from "node:url";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { electron } from "../tools/electron";
import { type Application, openApplication } from "./application";
import { launch } from "./launch";

/**
 * One window as the desktop tells of it; page is "window" for the main one and "panel" for the one
 * that the tray opens.
 */
interface WindowState {
  page: string;
  visible: boolean;
  focused: boolean;
  minimised: boolean;
  bounds: { x: number; y: number; width: number; height: number };
}

let folder: string;
/**
 * Not cleared between tests: where a test opens no application, the closing below meets the one
 * from an earlier test again.
 */
let app: Application;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "quarn-shell-"));
});
afterEach(async () => {
  await app?.close();
  rmSync(folder, { recursive: true });
});

/**
 * Asks anew at each call. For a window that does not exist the result is undefined, and reading a
 * field of it throws, which inside vi.waitFor only means another try.
 */
const state = async (page: string) => {
  const all = await app.desktop<WindowState[]>({ do: "window" });
  return all.find((window) => window.page === page) as WindowState;
};

test("a new computer opens its window, and a later launch hands over its files and ends", async () => {
  app = await openApplication({ fresh: true });
  expect(await state("window")).toMatchObject({ visible: true, focused: true });
  expect(await app.window.evaluate(() => window.quarn.info())).toMatchObject({
    configured: false,
    hosting: false,
    accent: "#0a84ff",
  });

  // Closing hides the window but does not end the application: it is still listed, and later takes
  // the files of the second launch.
  await app.desktop({ do: "close", page: "window" });
  expect((await state("window")).visible).toBe(false);
  // More than Electron can hand over.
  const files = Array.from({ length: 500 }, (_, at) => `Деталь для полки номер ${at}.stl`);
  // Last in the list, so it is the one whose tab has to be in front at the end.
  files.push("box.stl");
  for (const file of files) writeFileSync(join(folder, file), "solid box\nendsolid box\n");
  // Started on the same data folder, by which it finds the running one. The names are relative, so
  // the folder goes with them.
  const later = await launch(app.data, { launch: files, folder });
  // Exit code 0 and no signal: the second launch ended by itself and without failure.
  expect(await once(later, "exit")).toEqual([0, null]);
  const tabs = app.window.getByRole("tab");
  // 501 files and the tab that was there before make 502.
  await vi.waitFor(async () => expect(await tabs.count()).toBe(1 + files.length));
  await vi.waitFor(async () => expect((await state("window")).visible).toBe(true));
  await app.window.getByRole("tab", { name: "box.stl", selected: true }).waitFor();

  // Whatever gets into the page can send nothing away with a form, and not turn its addresses.
  await app.window.evaluate(() => {
    // The listener runs inside the page, so it writes what was blocked into the title, where the
    // test can read it.
    document.addEventListener("securitypolicyviolation", ({ effectiveDirective }) => {
      document.title += ` ${effectiveDirective}`;
    });
    const form = document.createElement("form");
    const base = document.createElement("base");
    form.action = base.href = "https://elsewhere.example/";
    document.head.append(base, form);
    form.submit();
  });
  await vi.waitFor(async () => {
    const title = await app.window.evaluate(() => document.title);
    // The order is that of the attempts: the base is blocked when it is put in, the form only when
    // it is sent.
    expect(title).toMatch(/base-uri.*form-action/);
  });

  // Nor does it run what lies on the computer.
  writeFileSync(join(folder, "script.js"), "");
  // Playwright sends this function to the page as text, so it can use nothing of the test around
  // it and gets the address as its argument.
  const run = (src: string) =>
    new Promise((done) => {
      const script = Object.assign(document.createElement("script"), { src });
      // Either event settles the promise with its own name, so a script that did load would give
      // "load" and fail the test.
      for (const how of ["load", "error"]) script.addEventListener(how, () => done(how));
      document.head.append(script);
    });
  const script = pathToFileURL(join(folder, "script.js")).href;
  expect(await app.window.evaluate(run, script)).toBe("error");

  // It ends for good, so that the next launch is not handed to one that is about to.
  await app.window.evaluate(() => window.quarn.quit()).catch(() => {});
  // The page may go away before its call to quit returns, and that failure is dropped. The end is
  // awaited here instead.
  await app.ended;

  // Electron would have had its spell checker's dictionary sent from elsewhere.
  const kept = JSON.parse(readFileSync(join(app.data, "Preferences"), "utf8"));
  expect(kept.spellcheck.dictionaries).toEqual([]);
});

test("the tray and the menu show what they are asked for", async () => {
  app = await openApplication({ fresh: true });
  // A fixed place for the tray, from which the panel's bounds can be reckoned: 886 + 160 is 1046,
  // 4 above the tray's upper edge at 1050.
  await app.desktop({ do: "set", trayBounds: { x: 1880, y: 1050, width: 24, height: 24 } });
  await app.desktop({ do: "tray" });
  // The little that it says on a new computer fits in its least height.
  await vi.waitFor(async () =>
    expect(await state("panel")).toMatchObject({
      visible: true,
      bounds: { x: 1552, y: 886, width: 360, height: 160 },
    }),
  );
  // The panel grows upwards and keeps its lower edge: 646 + 400 is 1046 again.
  await app.panel.evaluate(() => window.quarn.fitPanel(400));
  await vi.waitFor(async () =>
    expect((await state("panel")).bounds).toMatchObject({ y: 646, height: 400 }),
  );
  // A second press on the tray hides the panel.
  await app.desktop({ do: "tray" });
  expect((await state("panel")).visible).toBe(false);

  // Hidden first, so that the menu has to bring the window back as well.
  await app.desktop({ do: "close", page: "window" });
  await app.window.evaluate(() => {
    // Kept on the page's window instead of being returned, since evaluate would wait for it and
    // the menu could never be used. It also shows that the page was not left, as a new page would
    // not have it.
    const told = new Promise((tell) => window.quarn.onNavigate(tell));
    Object.assign(window, { told });
    // It may not leave, and still hears where it is sent.
    location.assign("https://elsewhere.example/");
  });
  // Gives the page time to leave, if it could.
  await app.window.waitForTimeout(500);
  await app.desktop({ do: "menu", item: "View/Queue" });
  expect(await state("window")).toMatchObject({ visible: true, focused: true });
  expect(await app.window.evaluate(() => Reflect.get(window, "told"))).toBe("/queue");

  // What the menu's keys do, they do to the window that has the focus.
  await vi.waitFor(async () => {
    // A press on the tray hides a visible panel, so it is pressed only when the panel is hidden.
    if (!(await state("panel")).visible) await app.desktop({ do: "tray" });
    expect((await state("panel")).focused).toBe(true);
  });
  await app.desktop({ do: "menu", item: "Window/Close Tab" });
  // The same menu item leaves the main window alone, because the panel had the focus.
  expect((await state("panel")).visible).toBe(false);
  expect((await state("window")).visible).toBe(true);
});

/** Puts the built application into a folder of its own, and gives what starts it there. */
function copyTo(place: string): string {
  // Real copies, so that a test may write over the server program without touching the one in
  // resources. The paths are relative and need the tests to run from the project's folder.
  for (const part of ["build/pages", "build/shell", "resources", "package.json"])
    cpSync(part, join(place, part), { recursive: true });
  // Linked and not copied, as the modules are only read.
  symlinkSync(join(process.cwd(), "node_modules"), join(place, "node_modules"));
  return place;
}

test("the application opens from a folder with any name", async () => {
  // In an address "%25" stands for a percent sign and "#" begins a fragment, so a path put into
  // one without escaping would lead to another folder.
  app = await openApplication({ fresh: true, program: copyTo(join(folder, "100%25 mine #1")) });
  expect(await app.window.evaluate(() => window.quarn.info())).toMatchObject({ hosting: false });
});

/**
 * The application with a server program that writes for a second more when it is to end, and for as
 * long as its folder holds a file "writing".
 */
function withSlowQuarn(): string {
  const program = copyTo(folder);
  // The trap does nothing but keep the shell alive on TERM, so that it goes on once the real
  // program has ended. Calls other than host leave right there. The third argument is the data
  // folder, as in "host -data folder", and "written" appears in it as the very last step. Writing
  // over the copied file keeps its mode, so it can still be run.
  writeFileSync(
    join(folder, "resources/bin/quarn"),
    `#!/bin/sh
    trap : TERM
    ${resolve("resources/bin/quarn")} "$@"
    [ "$1" = host ] || exit
    sleep 1
    while [ -e "$3/writing" ]; do sleep 0.1; done
    touch "$3/written"`,
  );
  return program;
}

test("it ends after its server program, and a start that comes meanwhile happens then", async () => {
  const program = withSlowQuarn();
  const data = join(folder, "data");
  // Not kept in app, since it ends by itself here and app is for the one that follows.
  const ending = await openApplication({ program, data });
  writeFileSync(join(data, "host/writing"), "");
  await ending.window.evaluate(() => window.quarn.quit());
  // The windows go at once, even though the server program is still at work.
  await vi.waitFor(async () => expect(await ending.desktop({ do: "window" })).toEqual([]));
  expect(existsSync(join(data, "host/written"))).toBe(false);
  // Lets the script come to its end; until now it has been waiting for this file to go.
  rmSync(join(data, "host/writing"));
  writeFileSync(join(folder, "box.stl"), "solid box\nendsolid box\n");
  app = await openApplication({ program, data, launch: ["box.stl"], folder });

  // The second application is open only now, and by then the first one's server program had
  // finished.
  expect(existsSync(join(data, "host/written"))).toBe(true);
  await app.window.getByRole("tab", { name: "box.stl", selected: true }).waitFor();
});

test.runIf(process.platform === "linux")(
  "reads that are never answered hold up neither others nor the end",
  async () => {
    app = await openApplication();
    // Nine bytes, which is the size expected below.
    writeFileSync(join(folder, "box.stl"), "solid box");
    // To open one waits for somebody who writes to it.
    const silent = Array.from({ length: 10 }, (_, at) => join(folder, `${at}.stl`));
    execFileSync("mkfifo", silent);
    const size = await app.window.evaluate(
      async ([box = "", ...silent]) => {
        // Not awaited, so ten reads are pending when the real file is asked for. That is more than
        // the four threads that Node gives to file work by default.
        for (const path of silent) void window.quarn.partBytes(path);
        return (await window.quarn.partBytes(box)).length;
      },
      [join(folder, "box.stl"), ...silent],
    );
    expect(size).toBe(9);
    await app.window.evaluate(() => window.quarn.quit());
    // The ten reads are still open here, and the end must not wait for them.
    await app.ended;
  },
);

test("whoever ends it while it starts has no server program started anew", async () => {
  const program = copyTo(folder);
  const starts = join(folder, "starts");
  const quarn = join(folder, "resources/bin/quarn");
  // Each start adds a line with its first argument. Then the script sleeps without saying
  // anything, so the application stays in the middle of starting; exec leaves no shell behind that
  // a signal could stop at.
  writeFileSync(quarn, `#!/bin/sh\necho "$1" >> "${starts}"\nexec sleep 60`);
  const data = join(folder, "data");
  mkdirSync(data);
  writeFileSync(join(data, "config.json"), "{}\n");
  const started = await launch(data, { program });
  // Once the first line is there, the server program runs and the application still waits for it,
  // which is the moment to end it.
  await vi.waitFor(() => expect(existsSync(starts)).toBe(true));
  started.kill("SIGTERM");
  await once(started, "exit");
  // One line only: a second start would have added another.
  expect(readFileSync(starts, "utf8")).toBe("host\n");
});

test("an update ends nothing that the person keeps open, and else waits for what is not saved", async () => {
  const program = withSlowQuarn();
  app = await openApplication({ program, platform: "win32", installed: true });
  const { window: page } = app;
  const name = page.getByRole("heading", { level: 1 }).getByRole("button");
  await app.desktop({ do: "menu", item: "View/New Bed" });
  await app.desktop({ do: "update", event: "downloaded", version: "9.9.9" });
  await page.evaluate(() => window.quarn.checkForUpdates());
  await vi.waitFor(async () =>
    expect(await page.evaluate(() => window.quarn.updates())).toMatchObject({ ready: "9.9.9" }),
  );

  // With the saving held, the new name stays unsaved for as long as the test wants.
  await app.hold("BedService.SaveSets");
  await name.click();
  await page.keyboard.type("For Anna\n");
  await page.evaluate(() => window.quarn.installUpdate());
  // The question has to be open before it is answered, so the call for it is waited for.
  await vi.waitFor(async () => {
    const calls = await app.desktop<{ name: string }[]>({ do: "calls" });
    expect(calls.map(({ name }) => name)).toContain("showMessageBox");
  });
  await app.desktop({ do: "answer", dialog: "question", value: "Keep open" });
  // Closing and activating again shows that the application is still there after the person chose
  // to keep it.
  await app.desktop({ do: "close", page: "window" });
  await app.desktop({ do: "app", event: "activate" });
  await vi.waitFor(async () => expect((await state("window")).visible).toBe(true));
  await app.release();
  // The script makes this file when the server program ends, so its absence shows that it was left
  // running.
  expect(existsSync(join(app.data, "host/written"))).toBe(false);

  await name.click();
  // No Enter this time: the name is still being typed when the update is asked for.
  await page.keyboard.type("For the f");
  await page.evaluate(() => window.quarn.updateQuarn()).catch(() => {});
  await app.ended;
  // Shows that the server program was ended, and to its last step, before the application was
  // gone.
  expect(existsSync(join(app.data, "host/written"))).toBe(true);
});

test.runIf(process.platform === "linux")(
  "an image that is opened on Wayland starts on X11",
  async () => {
    const image = join(folder, "quarn.AppImage");
    // Stands in for the image and only writes down what it was started with.
    writeFileSync(image, `#!/bin/sh\necho "$@" > "${folder}/started"`, { mode: 0o755 });
    const APPDIR = dirname(electron());
    const env = { WAYLAND_DISPLAY: "wayland-0", APPIMAGE: image, APPDIR };
    await once(await launch(folder, { installed: true, launch: ["box.stl"], env }), "exit");
    // The image runs as a process of its own, so its file may come after the first one has ended.
    // The option for X11 has to stand before the file that was handed over.
    await vi.waitFor(() =>
      expect(readFileSync(join(folder, "started"), "utf8")).toMatch(
        /^--ozone-platform=x11 .*box.stl/,
      ),
    );
  },
);

/** A code to join a quarn with, by the folder that it keeps its data in. */
async function codeOf(server: string, data: string): Promise<string> {
  // The token is the one that the server keeps in its data folder, so whoever can read that folder
  // can ask for a code.
  const answer = await fetch(`${server}/quarn.v1.PairService/MakeCode`, {
    method: "POST",
    headers: {
      "Content-Type": "application/json",
      Authorization: `Bearer ${readFileSync(join(data, "app.token"), "utf8").trim()}`,
    },
    body: "{}",
  });
  return ((await answer.json()) as { code: string }).code;
}

/** A quarn on another computer, as far as this one can tell, and a code to join it with. */
async function otherQuarn(data: string) {
  // Its input is a pipe that stays open for as long as it is needed; closing it is how the test
  // ends the program.
  const program = spawn("resources/bin/quarn", ["host", "-data", data], {
    stdio: ["pipe", "pipe", "inherit"],
    env: { ...process.env, QUARN_SIMULATION_SEED: "empty" },
  });
  // The first line of output is JSON with the address, and nothing can be asked of the server
  // before it is there.
  const line = await new Promise<string>((said) =>
    createInterface({ input: program.stdout }).once("line", said),
  );
  const { server } = JSON.parse(line) as { server: string };
  const code = await codeOf(server, data);
  return { server, code, end: () => program.stdin.end() };
}

test("a hosting computer joins another quarn and goes back to its own", async () => {
  app = await openApplication();
  const page = app.window;
  const other = await otherQuarn(folder);
  /** Asked again when the page starts anew meanwhile, as it does after every switch. */
  const info = () => vi.waitFor(() => page.evaluate(() => window.quarn.info()));
  // Asked through the page's own address, so the answer comes from whichever quarn is joined at
  // that moment. An answer without a list counts as none, and a failed one throws, so that it is
  // asked again.
  const printers = () =>
    vi.waitFor(() =>
      page.evaluate(async () => {
        const answer = await fetch("api://quarn/quarn.v1.PrinterService/ListPrinters", {
          method: "POST",
          headers: { "Content-Type": "application/json" },
          body: "{}",
        });
        if (!answer.ok) throw new Error(await answer.text());
        return ((await answer.json()).printers ?? []).length as number;
      }),
    );
  expect(await printers()).toBeGreaterThan(0);

  // Gives the reason when joining is refused. When it succeeds the page starts anew, so the call
  // itself may fail.
  const joinWith = (code: string, server = other.server) =>
    page.evaluate(([at, typed]) => window.quarn.joinQuarn(at, typed), [server, code] as const);
  expect(await joinWith("12345")).toBe("The code is six digits.");
  const own = await codeOf(app.server, join(app.data, "host"));
  // The same server under another name, so comparing the addresses as text would not find out that
  // it is this computer's own.
  const name = app.server.replace("127.0.0.1", "localhost");
  expect(await joinWith(own, name)).toBe("This is this computer's own quarn.");
  expect(await printers()).toBeGreaterThan(0);
  await joinWith(other.code).catch(() => {});
  await vi.waitFor(async () => expect(await info()).toMatchObject({ server: other.server }));
  expect(await info()).toMatchObject({ hosting: false, configured: true });
  // The other quarn was started empty, so the count tells the two apart.
  expect(await printers()).toBe(0);

  await page.evaluate(() => window.quarn.useThisComputer());
  await vi.waitFor(async () => expect(await info()).toMatchObject({ configured: true }));
  expect(await info()).toMatchObject({ hosting: true });
  expect(await printers()).toBeGreaterThan(0);
  other.end();
});
