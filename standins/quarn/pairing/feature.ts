/*
 * Answers pairing calls from the quarn's identity, address and access: a code made here is what a
 * later join trades for a token.
 */
import { PairService } from "../../../protocol";
import { type Feature, serve } from "../feature";
import { VERSION } from "../version";

export const pairing: Feature = {
  services: [
    serve(PairService, (quarn) => ({
      about: () => ({ ...quarn.identity, version: VERSION }),
      makeCode: () => {
        const { code, expiresAt } = quarn.access.makeCode();
        const addresses = [quarn.address];
        // BigInt throws on a fraction; expiresAt is a sum of whole milliseconds.
        return { code, name: quarn.identity.name, expiresAtMs: BigInt(expiresAt), addresses };
      },
      join: ({ code, name }) => ({ token: quarn.access.join(code, name) }),
    })),
  ],
};
