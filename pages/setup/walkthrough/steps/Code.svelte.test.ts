// @vitest-environment jsdom
import { ConnectError, Code as Reason } from "@connectrpc/connect";
import { flushSync, mount, unmount } from "svelte";
import { expect, test, vi } from "vitest";
import { PrinterService } from "../../../../protocol";
import { serve } from "../../../server/fake-server";
import { onboarding } from "../../onboarding.svelte";
import { navOf } from "../nav";
import Code from "./Code.svelte";

test("a typed address that was wrong is typed again, and one that was heard is left to the server", async () => {
  vi.stubGlobal("quarn", { track() {}, setOnboarding() {} });
  // The address sent with each attempt, in order; an empty one means that the card sent none.
  const asked: string[] = [];
  /** Where printers are heard now. */
  const printers = [{ serial: "01P00A431500901", host: "192.168.1.50" }];
  serve((router) =>
    router.service(PrinterService, {
      findPrinters: () => ({ listening: true, printers }),
      addPrinter({ host, serial }) {
        asked.push(host);
        // Just one address is answered. The later cards fail here too, which does not matter, as
        // they are checked only for what they sent.
        if (host !== "192.168.1.47")
          throw new ConnectError(`No answer from ${host}`, Reason.FailedPrecondition);
        return { printer: { id: serial, name: "Juniper" } };
      },
    }),
  );
  const picked = { serial: "01P00A431500882", host: "192.168.1.99", byAddress: true, name: "" };
  const printer = { ...picked, model: "P1S", lanOnly: false, added: false };
  const open = (changes = {}) => {
    // The card gets nothing but `nav` as a prop, so the printer has to be in the store before it
    // is mounted.
    onboarding.take({ state: "open", step: "code", printer: { ...printer, ...changes } });
    const card = mount(Code, { target: document.body, props: { nav: navOf(["code"], "code") } });
    // Runs the pending effects, so that the fields are in the document before they are looked for.
    flushSync();
    return card;
  };
  const card = open();

  const field = (name: string) =>
    document.querySelector<HTMLInputElement>(`input[aria-label="${name}"]`);
  const enter = (name: string, text: string) => {
    const box = field(name) as HTMLInputElement;
    box.value = text;
    // Setting `value` from code fires no event, so the card would not hear of the text without
    // this one. The flush then settles its state before Enter arrives.
    box.dispatchEvent(new Event("input", { bubbles: true }));
    flushSync();
    box.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  };
  // The address is not asked for until an attempt with it has failed.
  expect(field("Address")).toBeNull();
  enter("Access code", "90617294");
  // The refusal comes back asynchronously; the field then appears, filled with the address that
  // was tried.
  await vi.waitFor(() => expect(field("Address")?.value).toBe("192.168.1.99"));
  expect(document.body.textContent).toContain("No answer from 192.168.1.99");
  enter("Address", "192.168.1.47");
  await vi.waitFor(() => expect(onboarding.current?.printer?.added).toBe(true));
  expect(onboarding.current?.printer?.host).toBe("192.168.1.47");
  expect(asked).toEqual(["192.168.1.99", "192.168.1.47"]);
  // Fields are looked up in the whole document, so a card left mounted would be found in place of
  // the next one.
  unmount(card);

  const heard = open({ byAddress: false, host: "" });
  enter("Access code", "90617294");
  await vi.waitFor(() => expect(asked.at(-1)).toBe(""));
  unmount(heard);

  // This serial is among the printers heard now, so the address it is heard at is used and not the
  // one kept in the store.
  const moved = open({ byAddress: false, serial: "01P00A431500901" });
  enter("Access code", "90617294");
  await vi.waitFor(() => expect(asked.at(-1)).toBe("192.168.1.50"));
  unmount(moved);
});
