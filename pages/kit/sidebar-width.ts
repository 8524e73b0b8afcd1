/** What the sidebar takes of the window, in pixels. */
export const SIDEBAR_WIDTH = 212;
