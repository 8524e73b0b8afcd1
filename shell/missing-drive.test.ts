/*
 * Checks both forms of the answer for a file on an unconnected drive, and which request headers
 * ask for the picture.
 */
import { expect, test } from "vitest";
import { away, wantsPicture } from "./missing-drive";

test("who asks for a picture gets one that names the drive, anybody else a sentence", async () => {
  const drive = "Fotos <ü> & 写真";
  const text = away(drive, false);
  expect([text.status, await text.text()]).toEqual([503, `On ${drive}, which is not connected`]);
  const picture = away(drive, true);
  expect([picture.status, picture.headers.get("Content-Type")]).toEqual([200, "image/svg+xml"]);
  // The closing `<` shows that the name runs up to the end tag, with 写真 left as written.
  expect(await picture.text()).toContain("On Fotos &#60;ü&#62; &#38; 写真<");

  const asks = (headers: HeadersInit) => wantsPicture(new Request("api://quarn", { headers }));
  expect([asks({ Accept: "image/avif,*/*" }), asks({ Accept: "*/*" })]).toEqual([true, false]);
});
