/*
 * Takes `listPrinters` through the reasons for having nothing to show: no settings, a sealed
 * token, no server, a silent server and at last one without printers. The steps share one folder
 * and rewrite the same settings file, so their order matters.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { listPrinters } from "./command-line";
import { call, userData } from "./connection";
import { testFolder } from "./test-quarn";

test("the terminal says why it has nothing to tell", async () => {
  const folder = testFolder();
  // `userData` looks at a different one of these on each platform; setting them all keeps the test
  // out of the person's own settings.
  for (const name of ["XDG_CONFIG_HOME", "APPDATA", "HOME"]) vi.stubEnv(name, folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  mkdirSync(userData(), { recursive: true });
  const settings = (record: object) =>
    writeFileSync(join(userData(), "config.json"), JSON.stringify(record));

  await expect(listPrinters()).rejects.toThrow("not set up");
  // A sealed token gives no connection, but shows that the application was set up, hence "closed".
  settings({ hosting: true, server: "http://127.0.0.1:1", token: "encrypted:x" });
  await expect(listPrinters()).rejects.toThrow("quarn is closed");
  settings({ server: "http://127.0.0.1:1", token: "x" });
  await expect(listPrinters()).rejects.toThrow("cannot be reached");

  let answers = false;
  const server = createServer((_, response) => void (answers && response.end("{}")));
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  onTestFinished(() => void server.close().closeAllConnections());
  const at = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Called directly to wait 100 ms, as `listPrinters` would wait the full 30 s.
  const silent = call("PrinterService/ListPrinters", {}, { server: at, token: "x" }, 100);
  await expect(silent).rejects.toThrow("does not answer");
  answers = true;
  settings({ server: at, token: "x" });
  const said = vi.spyOn(console, "log").mockReturnValue();
  await listPrinters();
  expect(said.mock.calls).toEqual([["No printers yet: add one in the application"]]);
});
