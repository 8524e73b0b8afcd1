import { joinCode, quarnAddress } from "../../bridge/address";
import { call, deviceName, useQuarn } from "../connection";
import { PORTS, type Who, whoAt } from "../ports";
import { networkAddresses } from "./network";
import { search } from "./search";

type Found = Who & { address: string };

/** The quarns of this computer, and those that answer on its networks. */
async function findQuarns(): Promise<Found[]> {
  const here = PORTS.map(async (port) => {
    const who = await whoAt(port);
    return who ? [{ address: `127.0.0.1:${port}`, ...who }] : [];
  });
  const all = (await Promise.all([...here, search(networkAddresses())])).flat();
  return all.filter(({ id }, at) => all.findIndex((one) => one.id === id) === at);
}

/** `quarn find`: a line for each, or all of them as JSON. */
export async function find(args: string[]): Promise<void> {
  const found = await findQuarns();
  if (args.includes("--json")) console.log(JSON.stringify(found));
  else for (const { name, address } of found) console.log(`${name}  ${address}`);
}

/** `quarn join CODE [ADDRESS]`: this computer uses the quarn that made the code. */
export async function join([typedCode = "", typed = ""]: string[]): Promise<void> {
  const code = joinCode(typedCode);
  if (!code) throw new Error("name the code, six digits: quarn join 123456");
  const named = quarnAddress(typed);
  if (typed && !named) throw new Error(`${typed} is not an address of a quarn`);
  const servers = named
    ? [named]
    : (await findQuarns()).map(({ address }) => quarnAddress(address));
  let why = "no quarn answered on this network: name its address after the code";
  for (const server of servers) {
    try {
      const asked = { code, name: deviceName() };
      const { token = "" } = await call<{ token?: string }>("PairService/Join", asked, {
        server,
        token: "",
      });
      useQuarn({ server, token });
      console.log(`This computer uses the quarn at ${server} now`);
      return;
    } catch (error) {
      // With several on a network, the code is that of one of them.
      why = error instanceof Error ? error.message : String(error);
    }
  }
  throw new Error(why);
}
