/** Onshape's own site. */
export const ONSHAPE = "https://cad.onshape.com";
