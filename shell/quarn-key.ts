import { createHash } from "node:crypto";

/** Names what is kept for one quarn: another server or another token is another quarn. */
export const quarnKey = ({ server, token }: { server: string; token: string }) =>
  createHash("sha256").update(`${server}\0${token}`).digest("hex");
