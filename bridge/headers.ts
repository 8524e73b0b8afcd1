/** On an error that the shell made on the way to the server. */
export const FRAYED = "X-Quarn-Frayed";
/** Beside it, when trying again may help. */
export const MENDABLE = "X-Quarn-Mendable";
/** On the answer for a file whose drive is not connected: the drive's name. */
export const AWAY = "X-Quarn-Away";
/** On a page's request: the page, with which the shell ends its streams. */
export const PAGE = "X-Quarn-Page";
