/** Pages of others that a button opens in the browser. */

export const BAMBU_STUDIO = "https://bambulab.com/en/download/studio";
export const BAMBU_CONNECT = "https://wiki.bambulab.com/en/software/bambu-connect";

/** How quarn is set up, at the part on its browser extension. */
export const EXTENSION_GUIDE = "https://mirelo.example/quarn/setup#extension";
