/*
 * Checks how adding a printer judges text: the server's words about a failure, what a person
 * types, and the names by which found printers are ordered. Each test puts accepted and refused
 * values, or values in the wrong order, through one helper and compares the whole outcome.
 */
import { Code, ConnectError } from "@connectrpc/connect";
import { expect, test } from "vitest";
import { failure } from "./adding.svelte";
import { toPick } from "./found";
import { isAccessCode, isAddress, isSerial } from "./typed";

test("why an add failed is read from the server's words, then from its code", () => {
  const at = "The printer at 192.168.1.41 is";
  // Three rows share FailedPrecondition and two share InvalidArgument, so the code alone cannot
  // tell them apart. The last row is a plain string, which has no code at all.
  const told: [unknown, string][] = [
    [new ConnectError("It Refused the access code", Code.InvalidArgument), "code"],
    [new ConnectError("That is no serial number", Code.InvalidArgument), "invalid"],
    [new ConnectError("No agent has heard 01P", Code.FailedPrecondition), "not_heard"],
    [new ConnectError("There is no agent that can add it", Code.NotFound), "no_agent"],
    [new ConnectError(`${at} not 01P`, Code.FailedPrecondition), "wrong_printer"],
    [new ConnectError(`${at} nothing like it`, Code.FailedPrecondition), "other"],
    [new ConnectError("no answer in 2 minutes", Code.DeadlineExceeded), "unreachable"],
    ["No connection to 192.168.1.41", "unreachable"],
  ];
  expect(told.map(([error]) => failure(error))).toEqual(told.map(([, reason]) => reason));
});

test("what is typed must have the right shape", () => {
  const taken = (is: (text: string) => boolean, ...texts: string[]) => texts.filter(is);
  // Only the first has eight letters and digits once trimmed; the others have seven, nine, and
  // eight with a hyphen.
  expect(taken(isAccessCode, " 9061aBcD ", "9061729", "906172945", "9061-294")).toHaveLength(1);
  expect(taken(isSerial, "01P09C48", "01P09C4", "0".repeat(20), "0".repeat(21))).toHaveLength(2);
  const right = [" 192.168.1.20 ", "printer-2.lan"];
  // The filter hands back the texts as typed, so the spaces around the first address stay.
  expect(taken(isAddress, ...right, "-a", "192.168.1.20:80", "http://a", "a b", "")).toEqual(right);
});

test("new printers come first, then by name", () => {
  const found = [
    { name: "Birch", added: true },
    { name: "Cedar", added: false },
    { name: "alder", added: false },
  ];
  expect(toPick(found).map(({ name }) => name)).toEqual(["alder", "Cedar", "Birch"]);
  // Sorting the given array in place would have put "alder" here.
  expect(found[0]?.name).toBe("Birch");
});
