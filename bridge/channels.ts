/**
 * The channels between a page and the shell, by the name of the operation they carry.
 * Both sides take them from here, and the bridge object is made from these tables.
 */

/** Calls of a page that the shell answers. */
export const requests = {
  info: "quarn:info",
  findQuarns: "quarn:find-quarns",
  followQuarn: "quarn:follow-quarn",
  joinQuarn: "quarn:join-quarn",
  useThisComputer: "quarn:use-this-computer",
  hostTrouble: "quarn:host-trouble",
  pickFolder: "quarn:pick-folder",
  pickFiles: "quarn:pick-files",
  places: "quarn:places",
  listFolder: "quarn:list-folder",
  partBytes: "quarn:part-bytes",
  engine: "quarn:engine",
  sendPart: "quarn:send-part",
  sendFile: "quarn:send-file",
  renderScad: "quarn:render-scad",
  takeOpened: "quarn:take-opened",
  saveFile: "quarn:save-file",
  saveBlob: "quarn:save-blob",
  blobCache: "quarn:blob-cache",
  blobFetched: "quarn:blob-fetched",
  copies: "quarn:copies",
  popUpMenu: "quarn:pop-up-menu",
  signOutOfAccount: "quarn:sign-out-of-account",
  updateQuarn: "quarn:update-quarn",
  accountServer: "quarn:account-server",
  signInToAccount: "quarn:sign-in-to-account",
  onshapeLogin: "quarn:onshape-login",
  onshapeQueue: "quarn:onshape-queue",
  signOutOfOnshape: "quarn:sign-out-of-onshape",
  hasBambuConnect: "quarn:has-bambu-connect",
  handOff: "quarn:hand-off",
  onboarding: "quarn:onboarding",
  extension: "quarn:extension",
  checkExtension: "quarn:check-extension",
  updates: "quarn:updates",
  analytics: "quarn:analytics",
} as const;

/** Calls of a page that get no answer. */
export const messages = {
  openWindow: "quarn:open-window",
  closeWindow: "quarn:close-window",
  hidePanel: "quarn:hide-panel",
  fitPanel: "quarn:fit-panel",
  openExternal: "quarn:open-external",
  quit: "quarn:quit",
  unsaved: "quarn:unsaved",
  notify: "quarn:notify",
  keepNotices: "quarn:keep-notices",
  timing: "quarn:timing",
  keepCopy: "quarn:keep-copy",
  copyText: "quarn:copy-text",
  reveal: "quarn:reveal",
  signInToOnshape: "quarn:sign-in-to-onshape",
  keepOnshapeSignIn: "quarn:keep-onshape-sign-in",
  setOnboarding: "quarn:set-onboarding",
  showExtensionFolder: "quarn:show-extension-folder",
  checkForUpdates: "quarn:check-for-updates",
  installUpdate: "quarn:install-update",
  setAnalytics: "quarn:set-analytics",
  track: "quarn:track",
} as const;

/** What the shell tells the pages. */
export const pushes = {
  navigate: "quarn:navigate",
  shown: "quarn:shown",
  opened: "quarn:opened",
  onshapeLoginChanged: "quarn:onshape-login-changed",
  onshapeQueueChanged: "quarn:onshape-queue-changed",
  onboardingChanged: "quarn:onboarding-changed",
  updatesChanged: "quarn:updates-changed",
  analyticsChanged: "quarn:analytics-changed",
} as const;

/**
 * One flat table from the name of an operation to its channel, whichever way it runs:
 * channels.quit is "quarn:quit" and channels.shown is "quarn:shown". A later spread wins over an
 * earlier one, so a name put in two tables would silently lose the channel of the first; keep the
 * names distinct across all three.
 */
export const channels = { ...requests, ...messages, ...pushes } as const;

/**
 * Taken from the keys of the table, so a new row there widens the type with no edit here. The type
 * holds the short names, not the channels: "findQuarns" fits, "quarn:find-quarns" does not.
 */
export type RequestName = keyof typeof requests;
/**
 * No name here is a RequestName too, so the type alone tells whether a caller may wait for an
 * answer. Moving a row from one table to the other changes that for its callers.
 */
export type MessageName = keyof typeof messages;
/**
 * These run the other way, from the shell to a page. Similar names can stand on opposite sides:
 * "opened" is a push, while "takeOpened" is a request.
 */
export type PushName = keyof typeof pushes;
