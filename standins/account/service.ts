import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { json } from "node:stream/consumers";
import { connectNodeAdapter } from "@connectrpc/connect-node";
import { CloudAccountService } from "../../protocol";
import { type HostOptions, host } from "../../quarn/host";
import { listen } from "../listen";
import { extensionFeed } from "./extension-feed";
import { SignIn } from "./sign-in";

const EVENTS_KEPT = 500;

/**
 * What the maker runs for everybody, on one port of this computer: the account service, with a
 * simulated quarn behind it that answers all other calls, the download site and the analytics.
 */
export async function makersServices(folder: string, options: HostOptions & { port?: number }) {
  const running = await host(folder, { ...options, isAccount: true, ports: [0] });
  const signIn = new SignIn(running.quarn);
  const accountCalls = connectNodeAdapter({
    routes: (router) => router.service(CloudAccountService, signIn.calls),
    grpc: false,
    grpcWeb: false,
  });
  /** The newest browser extension. */
  const extension = { version: "1.0.0" };
  const events: { event: string }[] = [];

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = request.url ?? "/";
    if (url.startsWith(`/${CloudAccountService.typeName}/`)) return accountCalls(request, response);
    if (url.startsWith("/signin/")) return signIn.show(request, response);
    if (url.startsWith("/updates/")) {
      const file = extensionFeed(extension.version)[url.slice("/updates/".length)];
      response.writeHead(file ? 200 : 404).end(file);
    } else if (url === "/batch/") {
      events.push(...((await json(request)) as { batch: typeof events }).batch);
      events.splice(0, events.length - EVENTS_KEPT);
      response.end();
    } else {
      running.server.emit("request", request, response);
    }
  }

  const server = createServer((request, response) => {
    answer(request, response).catch((error) => {
      console.error(`${request.method} ${request.url}:`, error);
      response.destroy();
    });
  });
  // Calls are held and streams stay open for longer than any limit on requests.
  server.requestTimeout = 0;
  const origin = `http://127.0.0.1:${await listen(server, options.port)}`;
  signIn.origin = origin;
  return {
    origin,
    quarn: running.quarn,
    extension,
    events,
    /** What has the application use these services. */
    environment: {
      QUARN_CLOUD_URL: origin,
      QUARN_UPDATES_URL: `${origin}/updates`,
      QUARN_ANALYTICS_URL: origin,
    },
    close(): void {
      running.close();
      server.close();
      server.closeAllConnections();
    },
  };
}
