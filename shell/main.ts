import { app, session } from "electron";
import { isOpenable } from "../bridge/file-names";
import { startAnalytics, track } from "./analytics";
import { APP_ID } from "./build-settings";
import { config, followConfig, isConfigured, isHost, loadConfig, openToken } from "./config";
import { startExtension } from "./extension";
import { followFaults, giveUp, leaveToOther } from "./faults";
import { followConnections } from "./forwarding/lost-connections";
import { handleScheme, registerScheme } from "./forwarding/scheme";
import { installed, resource } from "./installation";
import { type Launch, packed, thisLaunch, unpacked } from "./launch";
import { shortened } from "./long-launch";
import { windowLoaded } from "./main-window";
import { makeMenu } from "./menu";
import { loadOnboarding } from "./onboarding";
import { startOnshape } from "./onshape/start";
import { openAsked, openWindow, showAtStart, startedAtLogin } from "./opening";
import { serveOperations } from "./operations";
import { broadcast, isLeaving } from "./page-windows";
import { LOAD_PANEL_AFTER_MS, loadPanel, makePanel } from "./panel";
import { followQuitting, launchAgain } from "./quitting";
import { register } from "./registration";
import { followReplacement } from "./replaced";
import { allowAgent } from "./server/agent";
import { linkCommand } from "./server/binary";
import { denyPermissions } from "./sign-in-page";
import { clock, surroundings } from "./surroundings";
import { makeTray } from "./tray";
import { restarted, updateRestart } from "./update-restart";
import { startUpdates } from "./updates";
import { followed, startHostAhead, startServices } from "./which-quarn";
import { lacksX11, ON_X11 } from "./x11";

/** What the window's page takes from being loaded to showing the printers. */
const FIRST_DRAWING_MS = 200;

/**
 * A network drive that has stopped answering keeps a thread for each read. Node has four for all files,
 * and for the names of servers, and makes them at the first read.
 */
process.env.UV_THREADPOOL_SIZE ??= "64";

const launch = thisLaunch();

// A run from the sources names a folder of its own.
const DATA = "--user-data-dir=";
const data = launch.args.find((argument) => argument.startsWith(DATA))?.slice(DATA.length);
if (data) app.setPath("userData", data);

registerScheme();
// With the usual sixteen, the seventeenth 3D view would blank the oldest.
app.commandLine.appendSwitch("max-active-webgl-contexts", "64");
// Without a graphics card, 3D is drawn all the same: what is drawn comes with the application.
app.commandLine.appendSwitch("enable-unsafe-swiftshader");
// The hidden panel raises notifications.
app.commandLine.appendSwitch("disable-background-timer-throttling");

try {
  start();
} catch (error) {
  giveUp(error);
}

function start() {
  const short = shortened(launch);
  if (short) return startInstead(short);
  if (!app.requestSingleInstanceLock(packed(launch))) return leaveToOther();
  // As when an image is opened by itself rather than from the menu.
  if (installed() && lacksX11(launch.args)) {
    return startInstead({ ...launch, args: [ON_X11, ...launch.args] });
  }
  followFaults();
  openFirst().then(startOthers, giveUp);
}

function startInstead(next: Launch) {
  launchAgain(next);
  app.exit();
}

function listen() {
  app.on("open-url", (event, link) => {
    event.preventDefault();
    void launched({ ...launch, args: [link] });
  });
  app.on("open-file", (event, path) => {
    event.preventDefault();
    if (isOpenable(path)) void launched({ ...launch, args: [path] });
  });
  app.on("second-instance", (_event, args, folder, later) =>
    launched(unpacked(later) ?? { ...launch, args, folder }),
  );
  app.on("activate", () => launched({ ...launch, args: [] }));
  // Electron fetches the dictionaries of its spell checker from Google, and no field uses them.
  app.on("session-created", (session) => session.setSpellCheckerLanguages([]));
  // Linux knows a window's icon from the window alone. A larger one would hold up the start.
  if (surroundings.platform === "linux") {
    const icon = resource("tray", "quarn-32.png");
    app.on("browser-window-created", (_event, window) => window.setIcon(icon));
  }
  // It lives on in the tray.
  app.on("window-all-closed", () => {});
  followQuitting();
}

/** The person started the application, or had the system open something with it. */
async function launched(later: Launch) {
  if (isLeaving()) return launchAgain(later);
  if (!(await openAsked(later))) openWindow();
}

/** Reads what earlier runs have left; gives back what the last one did to restart for an update. */
async function readKept() {
  loadOnboarding();
  await attempt("analytics", () =>
    startAnalytics((choice) => broadcast("analyticsChanged", choice)),
  );
  return restarted();
}

/**
 * Starts what people wait for, the window, and what its page asks at once. Whoever ends the application
 * meanwhile gets nothing more started.
 */
async function openFirst() {
  listen();
  void openAsked(launch);
  loadConfig();
  startHostAhead();
  const kept = readKept();
  await app.whenReady();
  if (isLeaving()) return;
  if (surroundings.platform === "win32") app.setAppUserModelId(APP_ID);
  handleScheme();
  followConnections();
  // What the pages need of the system they get from the bridge.
  denyPermissions(session.defaultSession);
  serveOperations();
  openToken();
  const afterUpdate = await kept;
  if (isLeaving()) return;
  track("app_opened", { at_login: startedAtLogin() });
  makeMenu();
  void attempt("services", startServices);
  showAtStart(isHost(config()) || isConfigured(config()) ? "/printers" : "/settings", afterUpdate);
  followConfig((next, previous) => void attempt("settings", () => followed(next, previous)));
}

/** What the window does not need would hold it up: all is made in this one thread. */
async function startOthers() {
  await windowLoaded();
  await new Promise<void>((go) => clock.setTimeout(go, FIRST_DRAWING_MS));
  if (isLeaving()) return;
  await attempt("tray", makeTray);
  void attempt("registration", register);
  await attempt("onshape", startOnshape);
  // A window that is made now would keep it running, unseen.
  if (isLeaving()) return;
  allowAgent();
  void linkCommand();
  startExtension();
  startUpdates(updateRestart, (state) => broadcast("updatesChanged", state));
  makePanel();
  followReplacement();
  clock.setTimeout(() => isLeaving() || loadPanel(), LOAD_PANEL_AFTER_MS);
}

/** Runs a part of the start that the application can do without. */
async function attempt(what: string, run: () => unknown) {
  try {
    await run();
  } catch (error) {
    console.error(`${what}:`, error);
  }
}
