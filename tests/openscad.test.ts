import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { expect, test, vi } from "vitest";
import { openApplication } from "./application";

test("an OpenSCAD source becomes a mesh that the quarn has", async () => {
  const folder = mkdtempSync(join(tmpdir(), "quarn-scad-"));
  const source = join(folder, "Tray.scad");
  const path = [join(process.cwd(), "standins/openscad"), process.env.PATH].join(delimiter);
  // This comes before the application is opened, because a process receives its environment when
  // it starts.
  vi.stubEnv("PATH", path);
  const app = await openApplication({ seed: "empty" });
  try {
    /** Asked again when the page starts anew meanwhile, as it does once its quarn is there. */
    const render = () =>
      vi.waitFor(() => app.window.evaluate((path) => window.quarn.renderScad(path), source));
    writeFileSync(source, "cube(");
    expect(await render()).toEqual({ error: expect.stringContaining("Parser error") });
    writeFileSync(source, "cube([40, 20, 5]);\n");
    const made = await render();
    expect(made).toMatchObject({ file: { name: "Tray.stl", path: source } });
    // Fetching from within the page shows that the hash alone leads to the stored mesh.
    const mesh = await app.window.evaluate(
      async (hash) => (await fetch(`api://quarn/blobs/${hash}`)).text(),
      made.file?.sha256,
    );
    expect(mesh).toMatch(/^solid cube\n/);
  } finally {
    await app.close();
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  }
});
