import type { GetSettingsResponse, ViewControls } from "../../protocol";
import { inOrder } from "../server/in-order";
import { live } from "../server/live.svelte";
import { slotFor } from "../server/slot.svelte";
import { settings } from "../server/transport";
import { DEFAULT, presetOf } from "./view-presets";

const inTurn = inOrder();

/** Which CAD program's controls the 3D views follow. The server keeps it, for every computer. */
class Choice {
  readonly held = slotFor<GetSettingsResponse>("settings");
  // A setting nobody chose reads as 0.
  id = $derived(this.held.data?.viewControls || DEFAULT);
  preset = $derived(presetOf(this.id));

  constructor() {
    this.held.users++;
    // A choice made on another computer comes with the next connection.
    live.onConnected(() => this.load());
  }

  load(): Promise<void> {
    return this.held.request(() => settings.getSettings({}));
  }

  set(controls: ViewControls): Promise<void> {
    return this.held.change(
      (shown) => ({ ...shown, viewControls: controls }),
      () => inTurn(() => settings.setViewControls({ controls })),
    );
  }
}

export const viewControls = new Choice();
