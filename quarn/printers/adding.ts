/*
 * Adds a printer from the serial number, address and access code that somebody typed. The input is
 * checked first, then time passes on the quarn's clock, and only then is a machine looked for, so
 * the answer fits the state after the wait. Machines are the devices themselves and printers what
 * quarn knows of them; one change writes both. A printer already known keeps its record with a few
 * fields renewed, while a new one gets a record built from its machine.
 */
import { create } from "@bufbuild/protobuf";
import {
  type Printer,
  PrinterSchema,
  PrinterStatus,
  type Tray,
  TraySchema,
  TraySource,
} from "../../protocol";
import type { Quarn } from "../quarn";
import { invalid, refusal } from "../refusals";
import { asLeft } from "./former";
import { cold } from "./heat";
import { note } from "./log";
import { type Machine, takesCommands } from "./machines";
import { plateMark } from "./plate-clear";
import { EXTERNAL, trayWith } from "./trays";

/** How long somebody is at the screen of a new printer. */
const SET_UP_MS = 40_000;

/** Said of every printer that is found: whoever installed this may be looking for their own. */
export const SIMULATED = " (simulated)";

/** Addresses on the internet, where no printer is looked for. */
const isFar = (host: string) =>
  /^\d+(\.\d+){3}$/.test(host) &&
  !/^(10|127|169\.254|172\.(1[6-9]|2\d|3[01])|192\.168)\./.test(host);

/** Which printer answers to this serial number, address and access code. */
function reached(quarn: Quarn, serial: string, host: string, code: string): Machine {
  const machine = quarn.machines.get(serial);
  const known = quarn.printers.has(serial);
  // Without an address, the serial number must belong to a printer already added or a machine that
  // was heard, whose own host then serves.
  if (!host && !known && !machine?.heard) throw refusal(`No agent has heard ${serial}`);
  const at = host || machine?.host || "";
  if (isFar(at)) throw refusal(`There is no agent that can add a printer at ${at}`);
  // Looked up by address and not by serial number, so that a different printer at that address
  // gets its own message. A machine that is off counts as no answer.
  const there = quarn.machines.list().find((one) => one.on && one.host === at);
  if (!there) throw refusal(`No answer from ${at}`);
  if (there.id !== serial) throw refusal(`The printer at ${at} is not ${serial}`);
  if (there.accessCode !== code) throw refusal(`The printer at ${at} refused the access code`);
  return there;
}

function traysOf({ reels }: Machine, confirmedAt: bigint): Tray[] {
  // A reel with a percentage left counts as read from its tag; one without gets only the time of
  // confirmation.
  const trays = reels.map(([tray, filamentId, color, left]) => {
    const read = { source: TraySource.TAG, remainingPercent: left, confirmedAt };
    return trayWith(tray, filamentId, color, left === undefined ? { confirmedAt } : read);
  });
  // The list ends up with an external tray in either case: one among the reels is kept, otherwise
  // an empty one is added.
  if (trays.some(({ external }) => external)) return trays;
  return [
    ...trays,
    create(TraySchema, { index: EXTERNAL, external: true, remainingPercent: -1, confirmedAt }),
  ];
}

/** What quarn knows of a printer that it has just met. */
export function printerOf(quarn: Quarn, machine: Machine): Printer {
  const now = BigInt(quarn.clock.now());
  return create(PrinterSchema, {
    id: machine.id,
    name: machine.name || machine.model,
    model: machine.model,
    host: machine.host,
    online: machine.on,
    status: PrinterStatus.IDLE,
    controlAllowed: takesCommands(machine),
    controlCheckedAt: now,
    plateClear: true,
    plateChangedAt: now,
    plateMark: plateMark(quarn.clock.now(), true, "camera", "quarn"),
    trays: traysOf(machine, now),
    temperatures: cold(),
    headSeesFilament: true,
    nozzle: "0.4 mm hardened steel",
    firmware: "01.08.02.00",
    wifiDbm: -52,
    updatedAt: now,
    bedMovesY: machine.model.startsWith("A1"),
    removable: true,
  });
}

export async function add(
  quarn: Quarn,
  asked: { serial: string; host: string; accessCode: string },
): Promise<Printer> {
  const serial = asked.serial.trim().toUpperCase();
  const host = asked.host.replace(SIMULATED, "").trim();
  const code = asked.accessCode.trim();
  // Lower case was raised above, so it passes. The access code keeps its case, since it is
  // compared exactly.
  if (!/^[0-9A-Z]{8,20}$/.test(serial)) throw invalid("That is not a serial number");
  if (!/^[0-9A-Za-z]{8}$/.test(code)) throw invalid("An access code is eight letters or digits");
  await quarn.clock.takes(1000 + Math.random() * 2000);
  return quarn.change(() => {
    // A failed check throws before anything is put. Leaving unpacked out of what is stored makes
    // the set-up time start only once: adding the printer again keeps the earlier setUpAt.
    const { unpacked, ...there } = reached(quarn, serial, host, code);
    const setUpAt = unpacked ? quarn.clock.now() + SET_UP_MS : there.setUpAt;
    const machine = quarn.machines.put({ ...there, setUpAt, knownCode: code });
    const known = quarn.printers.get(serial);
    if (known) {
      note(quarn, { printerId: serial, kind: "control", text: "took its new access code" });
      return quarn.printers.put({
        ...known,
        accessCodeRefused: false,
        online: true,
        controlAllowed: takesCommands(machine),
      });
    }
    // The record is built from the machine as just stored, with its knownCode.
    note(quarn, { printerId: serial, kind: "online", text: "added to quarn" });
    return quarn.printers.put(asLeft(quarn, printerOf(quarn, machine)));
  });
}
