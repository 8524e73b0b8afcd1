/** The events that analytics take; any other name is dropped. */
const EVENTS = [
  "app_opened",
  "window_opened",
  "panel_opened",
  "section_viewed",
  "uid_looked_up",
  "onboarding_started",
  "onboarding_step_viewed",
  "onboarding_paused",
  "onboarding_resumed",
  "onboarding_finished",
  "printer_found",
  "printer_added",
  "printer_add_failed",
  "printer_removed",
  "control_checked",
  "changer_set",
  "changer_kit_imported",
  "changer_plates_loaded",
  "changer_own_settings",
  "bed_made",
  "files_added",
  "project_imported",
  "bed_queued",
  "print_handed_to_bambu_connect",
  "print_controlled",
  "print_marked_failed",
  "plate_marked_clear",
  "notification_answered",
  "onshape_signed_in",
  "onshape_signed_out",
  "onshape_signed_in_again",
  "update_downloaded",
  "update_installed",
  "settings_changed",
  "analytics_turned_off",
  "analytics_turned_on",
] as const;

/**
 * A union of the literal names, which `as const` keeps; without it this would be plain string.
 */
export type EventName = (typeof EVENTS)[number];

/**
 * Flat values only: null, undefined and nested objects do not type-check, though one list may mix
 * the three kinds.
 */
type EventValue = string | number | boolean | (string | number | boolean)[];

export type EventProperties = Record<string, EventValue>;

/**
 * Matches exactly, case included, and gives false for anything that is not a string. The cast is
 * there because `includes` on the literal tuple would accept only an EventName.
 */
export const isEventName = (name: unknown): name is EventName =>
  (EVENTS as readonly unknown[]).includes(name);
