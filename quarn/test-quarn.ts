import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DescService } from "@bufbuild/protobuf";
import { type Client, createClient, createRouterTransport } from "@connectrpc/connect";
import { afterEach, beforeEach, onTestFinished, vi } from "vitest";
import { routes } from "./calls";
import type { Seed } from "./feature";
import { FEATURES } from "./features";
import { Journal } from "./keeping/journal";
import { Quarn } from "./quarn";
import { isSown, sow } from "./seeds";

export function testFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "quarn-test-"));
  // A picture that was still being written may come late.
  const remove = () => rmSync(folder, { recursive: true, force: true });
  onTestFinished(() => vi.waitFor(remove));
  return folder;
}

/** Gives each test of a file a clock that only the test moves on, and a disk that takes no time. */
export function fakeClock(): void {
  beforeEach(() => {
    vi.spyOn(Journal.prototype, "synced").mockResolvedValue();
    vi.useFakeTimers({
      toFake: ["setTimeout", "setInterval", "clearTimeout", "clearInterval", "Date", "performance"],
    });
  });
  afterEach(() => {
    vi.restoreAllMocks();
    vi.useRealTimers();
  });
}

/** A quarn without a network, and clients of its services; `folder` opens one that was closed. */
export async function testQuarn({ folder = testFolder(), seed = "empty" as Seed } = {}) {
  const quarn = new Quarn(folder);
  if (!isSown(quarn)) await sow(quarn, seed);
  for (const feature of FEATURES) feature.start?.(quarn);
  const transport = createRouterTransport(routes(quarn));
  let open = true;
  const close = () => {
    if (open) quarn.close();
    open = false;
  };
  onTestFinished(close);
  const client = <S extends DescService>(service: S): Client<S> => createClient(service, transport);
  return { quarn, client, folder, close };
}
