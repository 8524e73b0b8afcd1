import { recallJson, remember, whenKept } from "./page-storage";

const KEY = "quarn.banners.dismissed";

/** A standing message across the top of a page. */
export interface Banner {
  id: string;
  tone: "info" | "warning" | "error";
  title: string;
  detail?: string;
  actions?: { label: string; run: () => void }[];
  dismissible?: boolean;
  /** Banners are shown in rising order; 0 when absent. */
  order?: number;
}

class Banners {
  all = $state.raw<Banner[]>([]);
  dismissed = $state.raw<string[]>(storedIds());
  shown = $derived(
    this.all
      .filter(({ id, dismissible }) => !dismissible || !this.dismissed.includes(id))
      .sort((a, b) => (a.order ?? 0) - (b.order ?? 0)),
  );

  constructor() {
    whenKept(KEY, () => {
      this.dismissed = storedIds();
    });
  }

  store(dismissed: string[]): void {
    this.dismissed = dismissed;
    remember(KEY, JSON.stringify(dismissed));
  }
}

function storedIds(): string[] {
  const stored = recallJson(KEY);
  return Array.isArray(stored) ? stored.filter((id) => typeof id === "string") : [];
}

export const banners = new Banners();

/** Raises a banner, or puts it in the place of the one with its id. */
export function showBanner(banner: Banner): void {
  const place = banners.all.findIndex(({ id }) => id === banner.id);
  banners.all = place < 0 ? [...banners.all, banner] : banners.all.with(place, banner);
}

/** Takes a banner down. Raised again, it shows again, even if it was dismissed. */
export function hideBanner(id: string): void {
  banners.all = banners.all.filter((banner) => banner.id !== id);
  if (banners.dismissed.includes(id)) banners.store(banners.dismissed.filter((one) => one !== id));
}

export function dismissBanner(id: string): void {
  if (!banners.dismissed.includes(id)) banners.store([...banners.dismissed, id]);
}
