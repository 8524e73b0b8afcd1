import type { OnshapeLogin } from "../../bridge/records";

/** Who is signed in to Onshape on this computer. */
export const login = (): OnshapeLogin => ({
  state: "signed-out",
  name: "",
  ended: false,
  kept: false,
});

export async function openSignIn(): Promise<void> {}

/** Forgets the login, and the password kept for it. */
export async function signOut(): Promise<void> {}
