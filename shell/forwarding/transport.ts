import { createConnectTransport } from "@connectrpc/connect-web";
import { serverFetch } from "./server-fetch";

/** For the shell's own calls. They go to whatever server the settings name at that moment. */
export const transport = createConnectTransport({
  // Never contacted: only the path of a call is used.
  baseUrl: "http://quarn.invalid",
  useBinaryFormat: true,
  defaultTimeoutMs: 15_000,
  fetch(input, init) {
    const { pathname, search } = new URL(input instanceof Request ? input.url : input);
    return serverFetch(pathname + search, init);
  },
});
