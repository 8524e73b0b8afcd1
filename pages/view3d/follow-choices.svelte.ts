import { watchDark } from "./palette";
import { viewControls } from "./view-controls.svelte";
import type { ViewPreset } from "./view-presets";

interface ChoosableView {
  setTheme(dark: boolean): void;
  setControls(preset: ViewPreset): void;
}

/** Tells a view the page's theme and the chosen controls, now and at every change. */
export function followChoices(view: ChoosableView): () => void {
  const unwatch = watchDark((dark) => view.setTheme(dark));
  const end = $effect.root(() => {
    $effect(() => view.setControls(viewControls.preset));
  });
  return () => {
    unwatch();
    end();
  };
}
