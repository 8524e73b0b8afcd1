/*
 * Crashes the server under an open window, twice, and checks that nothing the user had begun is
 * lost. The first crash falls into a half-typed name and is followed by opening a model, the
 * second comes right before a project is imported. The files for both are made in a temporary
 * folder, which is removed at the end.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { projectOfCopies } from "../quarn/mesh/test-project";
import { openApplication } from "./application";

test("a server that starts anew finds everybody where they were", async () => {
  const folder = mkdtempSync(join(tmpdir(), "quarn-restart-"));
  const file = join(folder, "Wedge.stl");
  const corners = ["0 0 0", "20 0 0", "0 20 0", "0 0 20"];
  // Each digit picks a corner: "0 2 1" becomes the vertices 0 0 0, 0 20 0 and 20 0 0. Four such
  // triangles close the wedge.
  const facets = ["0 2 1", "0 1 3", "1 2 3", "0 3 2"].map((facet) => {
    const points = facet.split(" ").map((corner) => `vertex ${corners[Number(corner)]}`);
    return `facet normal 0 0 0 outer loop ${points.join(" ")} endloop endfacet`;
  });
  writeFileSync(file, `solid wedge\n${facets.join("\n")}\nendsolid`);

  const app = await openApplication();
  const { window: page } = app;
  try {
    type Bed = { id: string; name: string };
    const { list } = await app.simulation<{ list: Bed[] }>({ list: "beds" });
    await app.go(`/bed/${list.find(({ name }) => name === "Oven knobs")?.id ?? ""}`);
    const heading = (name: string) => page.getByRole("heading", { level: 1, name });
    await heading("Oven knobs").getByRole("button").click();
    const name = page.getByRole("textbox", { name: "Name", exact: true });
    // No Enter yet, so the name is still unsaved when the server goes down.
    await name.fill("Knobs for");

    // The connection ends with the program, so there is no answer.
    await app.simulation({ crash: true }).catch(() => {});
    // Typing goes on in the same field; the text from before the crash has to be there still.
    await name.press("End");
    await page.keyboard.type(" Anna");
    expect(await name.inputValue()).toBe("Knobs for Anna");
    await name.press("Enter");
    // The answer is laid ready before the click, since the dialog asks for it at once.
    await app.desktop({ do: "answer", dialog: "open", value: [file] });
    await page.getByRole("button", { name: "Open…" }).click();
    await app.desktop({ do: "app", event: "open-file", value: file });
    // By itself, once there is a server to read it.
    await page
      .getByRole("button", { name: "New bed with it" })
      .and(page.locator(":enabled"))
      .waitFor();

    await page.getByRole("tab", { name: "quarn" }).click();
    await heading("Knobs for Anna").waitFor();
    await page.getByRole("tab", { selected: true }).filter({ hasText: "6 parts" }).waitFor();
    await app.go("/printers");
    await page.getByRole("article", { name: "Alder" }).getByText("Pots").first().waitFor();
    await app.go("/library/beds");
    // The row shows that the name entered around the crash was really saved.
    await page.getByRole("row").filter({ hasText: "Knobs for Anna" }).waitFor();

    const project = join(folder, "Wedges in copies.3mf");
    writeFileSync(project, projectOfCopies());
    await app.desktop({ do: "answer", dialog: "open", value: [project] });
    await app.simulation({ crash: true }).catch(() => {});
    await page.getByRole("button", { name: "Import 3MF" }).click();
    await page.getByRole("row").filter({ hasText: "Plate 2" }).waitFor();
  } finally {
    // The application is closed before its files are taken away, also when a step above has
    // failed.
    await app.close();
    rmSync(folder, { recursive: true });
  }
});
