import { createServer } from "node:http";
import { ConnectError } from "@connectrpc/connect";
import { expect, onTestFinished, test } from "vitest";
import { SettingsService } from "../../protocol";
import { listen } from "../../standins/listen";
import { testQuarn } from "../test-quarn";

test("a check of the part registry says what came of asking its address", async () => {
  const asked: (string | undefined)[] = [];
  const server = createServer(({ headers }, response) => {
    asked.push(headers.authorization);
    response.writeHead(headers.authorization ? 200 : 401).end("hello");
  });
  const host = `127.0.0.1:${await listen(server)}`;
  onTestFinished(() => void server.close());
  const { quarn, client } = await testQuarn();
  quarn.clock.speed = 100;
  const settings = client(SettingsService);
  const check = async (change: { url?: string; key?: string }) => {
    await settings.setRegistry(change);
    const words = await settings.checkRegistry({}).then(
      () => "",
      (error) => ConnectError.from(error).rawMessage,
    );
    expect((await settings.getSettings({})).registry?.error).toBe(words);
    return words;
  };
  expect(await check({ url: `http://${host}/parts` })).toBe(`${host} asks for a key`);
  expect(await check({ key: "mine" })).toBe(`${host} answers, but not as a part registry`);
  expect(asked).toEqual([undefined, "Bearer mine"]);
  server.closeAllConnections();
  await new Promise((done) => server.close(done));
  expect(await check({})).toBe(`${host} does not answer`);
  expect(await check({ url: "https://parts.example" })).toBe("");
});

test("what no request could carry is refused when it is set, not called silence later", async () => {
  const settings = (await testQuarn()).client(SettingsService);
  const address = "https://app.example/notices";
  for (const [url, key, why] of [
    [address, "from–a–letter", "“–”"],
    [address, "two\nlines", "a break"],
    ["https://ida:secret@app.example", "mine", "name and password"],
  ] as const) {
    await expect(settings.setRegistry({ url, key })).rejects.toThrow(why);
    await expect(settings.setReach({ address: url, key })).rejects.toThrow(why);
  }
});
