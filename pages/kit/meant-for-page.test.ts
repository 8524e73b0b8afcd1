// @vitest-environment jsdom
import { expect, test } from "vitest";
import { openLayer } from "./floating/layers";
import { meantForPage } from "./meant-for-page";

test("keys are the page's own, but for those typed in a field or under a sheet", () => {
  document.body.innerHTML = `<canvas></canvas><input type="range"><input><select></select>
    <p contenteditable="true"><b></b></p><div><div id="sheet"></div></div>`;
  const heard: string[] = [];
  addEventListener("keydown", (event) => {
    if (meantForPage(event)) heard.push((event.target as Element).localName);
  });
  const press = () => {
    heard.length = 0;
    // The b is no field itself: it is the editable paragraph around it that makes its key a typed
    // one.
    for (const element of document.querySelectorAll("canvas, input, select, b"))
      element.dispatchEvent(new KeyboardEvent("keydown", { key: "a", bubbles: true }));
    return heard.join(" ");
  };
  // The input is the slider. A key in the text field would add a second "input".
  expect(press()).toBe("canvas input");
  const panel = document.querySelector("#sheet") as HTMLElement;
  const close = openLayer({ kind: "sheet", panel, close: () => {} });
  // The keys still go to elements outside the sheet, but an open one keeps them all from the page.
  expect(press()).toBe("");
  close();
  expect(press()).toBe("canvas input");
});
