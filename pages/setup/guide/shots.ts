import type { Component } from "svelte";
import type { Canvas, KeyName, Mark } from "../screens/frame";

/** The picture of a printer's screen at one moment. */
export interface GuideShot extends Canvas {
  screen: Component<Record<string, unknown>>;
  props?: Record<string, unknown>;
  /** In the order in which the person acts. */
  marks: Mark[];
  press?: KeyName;
  /** Says what the picture shows. */
  label: string;
}

export interface GuidePart {
  title: string;
  /** Where to look, or what to expect. */
  why: string;
  /** It belongs to turning LAN Only on. */
  lanOnly?: boolean;
  shot: GuideShot;
}

/** A drawing with what it is told, and what is marked on it. */
export function drawn<Props extends object>(
  screen: Component<Props>,
  props: Props,
  ...marks: Mark[]
): Pick<GuideShot, "screen" | "props" | "marks"> {
  return { screen, props, marks } as unknown as GuideShot;
}
