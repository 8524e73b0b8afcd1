let open = "";

/** From now on new beds are made in a folder that is shown, until the function given back is called. */
export function makeBedsIn(folder: string): () => void {
  open = folder;
  return () => {
    open = "";
  };
}

export const newBedPath = () =>
  open ? (`/bed/new?folder=${encodeURIComponent(open)}` as const) : "/bed/new";
