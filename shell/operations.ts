/*
 * Hands serve two tables of named operations, which tie the pages to the shell's modules. Modules
 * whose functions fit as they are stand in the tables directly; the rest are wrapped to convert
 * arguments, add a step or pass on who asks. Those that need the asking page are written as
 * methods and read it from this, so they must not become arrow functions.
 */
import { existsSync } from "node:fs";
import { extname } from "node:path";
import { app, clipboard, shell } from "electron";
import type { UploadResult } from "../bridge/records";
import { analytics, setSharing, track } from "./analytics";
import { handOff, hasBambuConnect } from "./bambu-connect";
import { blobCacheUse, blobFetched } from "./blob-cache";
import { config, isHost } from "./config";
import { pickFiles, pickFolder, popUpMenu, saveFile } from "./dialogs";
import { engine, timing } from "./engine";
import { checkExtension, extensionFolder, extensionState } from "./extension";
import { facts } from "./facts";
import { listFolder, partBytes, places, sendFile, sendPart } from "./local-files";
import { windowLoaded } from "./main-window";
import { keepNotices, notify } from "./notify";
import { copies, keepCopy } from "./offline-copies";
import { onboarding, setOnboarding } from "./onboarding";
import { login, signOut as signOutOfOnshape } from "./onshape/login";
import { openSignIn } from "./onshape/login-window";
import { onshapeQueue } from "./onshape/start";
import { openWindow, takeOpened } from "./opening";
import { renderScad } from "./openscad";
import { broadcast, openExternal, pageWindow } from "./page-windows";
import { fitPanel, hidePanel } from "./panel";
import { saveBlob } from "./save-blob";
import { serve } from "./serve";
import { findQuarns } from "./server/find";
import { hostTrouble } from "./server/host";
import { accountServer } from "./services";
import { noteUnsaved } from "./unsaved-work";
import { checkForUpdates, installUpdate, updateNow, updateState } from "./updates";
import { followQuarn, join, signIn, signOut, useThisComputer } from "./which-quarn";

/** Everything the pages may ask of the shell. */
export function serveOperations(): void {
  serve(
    {
      info: facts,
      findQuarns,
      // String makes text of whatever a page sends, so the function behind it need not expect
      // other types. A missing argument arrives as the text "undefined".
      followQuarn: (address) => followQuarn(String(address)),
      joinQuarn: (address, code) => join(String(address), String(code)),
      useThisComputer,
      hostTrouble,
      accountServer,
      signInToAccount: signIn,
      signOutOfAccount: signOut,

      pickFolder,
      pickFiles,
      popUpMenu(items) {
        return popUpMenu(this, items);
      },
      places,
      listFolder: (path) => listFolder(String(path)),
      partBytes: (path) => partBytes(String(path)),
      // Goes through addPart, which also tracks the file, unlike sendFile below.
      sendPart: (path) => addPart(String(path)),
      sendFile: (path) => sendFile(String(path)),
      renderScad: (path) => renderScad(String(path)),
      async takeOpened() {
        // The wait comes first because takeOpened empties its list, and a second call would not
        // get the same files again.
        await windowLoaded();
        return takeOpened();
      },
      saveFile: (name, content) => saveFile(String(name), String(content)),
      saveBlob(sha256, name) {
        return saveBlob(this, String(sha256), String(name));
      },
      // A host reports an empty cache without asking for its use.
      blobCache: () => (isHost(config()) ? { bytes: 0, files: 0 } : blobCacheUse()),
      blobFetched: (sha256) => blobFetched(String(sha256)),
      copies,
      engine,

      onshapeLogin: login,
      onshapeQueue,
      signOutOfOnshape,
      hasBambuConnect,
      handOff: (jobId) => handOff(String(jobId)),
      onboarding,
      extension: extensionState,
      checkExtension,
      updates: updateState,
      async updateQuarn() {
        // Without an account only this computer's own updateNow is called.
        if (!config().account) return updateNow();
        // The computers of an account are updated together.
        const { requestQuarnUpdate } = await import("./heartbeat");
        await requestQuarnUpdate();
      },
      analytics,
    },
    {
      openWindow,
      // Does nothing if there is no such window.
      closeWindow: () => pageWindow("window")?.close(),
      hidePanel,
      fitPanel,
      // Wrapped so that quit is called on app and gets no arguments from the page.
      quit: () => app.quit(),
      unsaved(work) {
        // Passes the asking page along, so the note can be tied to it.
        noteUnsaved(this, work);
      },
      notify: (title, body, id) => notify(String(title), String(body), String(id)),
      keepNotices,
      openExternal,
      copyText: (text) => clipboard.writeText(String(text)),
      reveal(device, path) {
        // A path means something only on the computer it belongs to, so one from another device is
        // ignored.
        if (device === config().device) shell.showItemInFolder(String(path));
      },
      keepCopy,
      timing,

      signInToOnshape: openSignIn,
      async keepOnshapeSignIn() {
        // Signing out is awaited first, so that the sign-in does not begin with the old login
        // still there.
        await signOutOfOnshape();
        await openSignIn();
      },
      setOnboarding(record) {
        // Not awaited: the pages hear of the new record without waiting for setOnboarding to
        // finish.
        void setOnboarding(record);
        broadcast("onboardingChanged", record);
      },
      async showExtensionFolder() {
        // Without the folder there is nothing to open, and the call ends quietly.
        if (existsSync(extensionFolder())) await shell.openPath(extensionFolder());
      },
      checkForUpdates,
      installUpdate,
      // A missing value counts as a no.
      setAnalytics: (share) => setSharing(Boolean(share)),
      track,
    },
  );
}

/**
 * Sends a part and then tracks it by its kind, leaving the path and name out of what is tracked.
 */
async function addPart(path: string): Promise<UploadResult> {
  // If this throws, the page gets the failure and nothing is tracked, which is why failed is 0
  // below.
  const sent = await sendPart(path);
  // "/a/Box.STL" gives "stl": the dot is cut off and the case evened out, so both spellings count
  // as one kind.
  const kinds = [extname(path).slice(1).toLowerCase()];
  track("files_added", { count: 1, failed: 0, kinds });
  return sent;
}
