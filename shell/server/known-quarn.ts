import { createHash, createHmac, randomBytes } from "node:crypto";
import { objectIn, textOf } from "../json";
import { isSecret } from "../secrets";
import { ask } from "./ask";
import type { Announcement } from "./host";

/** A quarn on the same network answers at once. */
const PATIENCE = 3000;

const hashOf = (text: string) => createHash("sha256").update(text).digest("hex");

/**
 * Whether the quarn that gave this computer its token is at another address now. It has to show that
 * it knows the token, which a stranger there is told nothing of.
 */
export async function isQuarnOf(token: string, server: string): Promise<boolean> {
  const secret = hashOf(token);
  const challenge = randomBytes(32).toString("hex");
  const asked = { computer: hashOf(secret), challenge, address: server };
  try {
    const answer = await ask(server, "PairService/Prove", asked, { patience: PATIENCE });
    const proof = textOf(objectIn(await answer.text())?.proof);
    const expected = createHmac("sha256", secret).update(`${challenge} ${server}`).digest("hex");
    return isSecret(proof, expected);
  } catch {
    return false;
  }
}

/** Whether a quarn has made this pairing code, and it can still be joined with. */
export async function hasMade(code: string, { server, token }: Announcement): Promise<boolean> {
  try {
    const answer = await ask(server, "PairService/CheckCode", { code }, { token });
    const found = objectIn(await answer.text());
    return answer.ok && found !== undefined && !found.gone;
  } catch {
    return false;
  }
}
