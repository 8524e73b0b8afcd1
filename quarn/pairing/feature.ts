import { PairService } from "../../protocol";
import { type Feature, serve } from "../feature";
import { refusal } from "../refusals";
import { VERSION } from "../version";
import { networkOf } from "./network";

/** How soon an invitation that ran out, or another network, is noticed. */
const SETTLE_EVERY_MS = 5000;

export const pairing: Feature = {
  services: [
    serve(PairService, (quarn) => ({
      about: () => ({ ...quarn.identity, version: VERSION }),
      makeCode: async () => {
        const { code, expiresAt } = quarn.access.makeCode();
        const addresses = await networkOf(quarn).settle();
        return { code, name: quarn.identity.name, expiresAtMs: BigInt(expiresAt), addresses };
      },
      checkCode: ({ code }) => quarn.access.check(code),
      join: ({ code, name }) => ({ token: quarn.access.join(code, name) }),
      prove({ computer, challenge, address }) {
        // Whoever passes the question on to the real quarn would else be taken for it.
        if (!networkOf(quarn).addresses.includes(address))
          throw refusal("This quarn is not at that address");
        return { proof: quarn.access.prove(computer, `${challenge} ${address}`) };
      },
    })),
  ],
  start: (quarn) => quarn.every(SETTLE_EVERY_MS, () => void networkOf(quarn).settle()),
};
