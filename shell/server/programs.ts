import { stopAgent } from "./agent";
import { stopHost } from "./host";

/** Ends all that runs of the server program, and settles when it has: after five seconds at most. */
export const endPrograms = () => Promise.all<Promise<void>>([stopAgent(), stopHost()]);
