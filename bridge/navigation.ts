/** What a page is asked to do beside going to a route. */
export type PageCommand =
  | ":back"
  | ":forward"
  | ":undo"
  | ":redo"
  | ":delete"
  | ":close-tab"
  | ":onboarding"
  | ":leave-field"
  | ":reload";

/** A route of the window, or a command. */
export type Navigation = PageCommand | `/${string}`;
