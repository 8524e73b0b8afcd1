/*
 * Serves the calls about printers and keeps the simulated machines going in between. Handlers
 * check what was asked, change the tables and mostly leave a line in the printer's log; where one
 * waits on the clock before a change, it makes that change inside quarn.change and reads the
 * printer afresh. Timers from start carry the machines on, confirm trays and log readings. The
 * controls let whoever drives the simulation alter it, with setPrinter dividing what is so at the
 * machine from what the printer's record shows.
 */
import { Axis, type Printer, PrinterSchema, PrinterService } from "../../protocol";
import { callerOf, type Feature, serve } from "../feature";
import type { Quarn } from "../quarn";
import { found, invalid, refusal } from "../refusals";
import { withFields } from "../table";
import { add, SIMULATED } from "./adding";
import { createPlate, putPlate, removePlate, updatePlate } from "./build-plates";
import { importKinds, loadPlates, putKind, setChanger } from "./changers";
import { report } from "./faults";
import { takeOut } from "./former";
import { linesBefore, note } from "./log";
import { type Machine, takesCommands } from "./machines";
import { doubtChanger, setPlateClear } from "./plate-clear";
import { asShown, commanded, control, follow, giveUp, setSpeed } from "./prints";
import { seedPrinters } from "./seed";
import { trayName, trayWith, withTray } from "./trays";

const TICK_MS = 500;
const HOUR = 3_600_000;
/** How often a printer says again what its trays hold: what it said long ago no longer counts. */
const TRAYS_MS = 5 * 60_000;

/** The extruder would grind the filament of a colder nozzle. */
const LEAST_NOZZLE = 170;

/**
 * The empty word for UNSPECIFIED matters: jog refuses an axis without a word, which covers numbers
 * outside this table too.
 */
const AXES: Record<Axis, string> = {
  [Axis.UNSPECIFIED]: "",
  [Axis.X]: "X",
  [Axis.Y]: "Y",
  [Axis.Z]: "Z",
  [Axis.E]: "the extruder",
};

/** A printer that takes commands and has no print on it. */
function movable(quarn: Quarn, id: string) {
  // The home call goes through this before and after its wait, since a print may start in between.
  const { printer, machine } = commanded(quarn, id);
  if (machine.run)
    throw refusal(`${printer.name} has a print on it: it can be moved once the print is over`);
  return printer;
}

function checkControl(quarn: Quarn, id: string) {
  const printer = found(quarn.printers.get(id), "the printer");
  const machine = found(quarn.machines.get(id), "the printer");
  const controlAllowed = takesCommands(machine);
  // Compared with the stored answer before that is overwritten, so a line is logged only when the
  // answer changes, while the time of the check is renewed on each call.
  if (controlAllowed !== printer.controlAllowed) {
    const text = controlAllowed ? "takes commands now" : "takes no commands any more";
    note(quarn, { printerId: id, kind: "control", text });
  }
  const controlCheckedAt = BigInt(quarn.clock.now());
  return quarn.printers.put({ ...printer, controlAllowed, controlCheckedAt });
}

/** Whoever drives the simulation sets what is so at the machine, or what quarn knows of it. */
function setPrinter(quarn: Quarn, id: string, fields: Record<string, unknown>): void {
  // What is not picked out here goes to the printer's record. "online" does both: it stays among
  // the shown fields and also becomes the machine's "on".
  const { heard, lanOnly, developerMode, accessCode, camera, errors, isLoose, ...shown } = fields;
  const machine = found(quarn.machines.get(id), `"${id}"`);
  const own = { heard, lanOnly, developerMode, accessCode, camera, on: shown.online };
  // Fields that were not given must go, or spreading them would wipe the machine's values: setting
  // only lanOnly leaves the access code and the rest alone.
  const told = Object.entries(own).filter(([, value]) => value !== undefined);
  const next: Machine = { ...machine, ...Object.fromEntries(told) };
  // Nobody else is at its screen then.
  if (lanOnly !== undefined || developerMode !== undefined)
    Object.assign(next, { unpacked: false, setUpAt: undefined });
  // This belongs to the print, not to the machine, so it has no effect while nothing is on the
  // printer.
  if (next.run && typeof isLoose === "boolean") next.run = { ...next.run, isLoose };
  quarn.machines.put(next);
  let printer = quarn.printers.get(id);
  // A machine can exist without having been added as a printer; then its own state is all there is
  // to change.
  if (!printer) return;
  if (errors) printer = doubtChanger(quarn, report(quarn, printer, errors as []));
  const wasOnline = printer.online;
  printer = quarn.printers.put(withFields(PrinterSchema, printer, shown as never));
  if (printer.online !== wasOnline)
    note(quarn, {
      printerId: id,
      kind: printer.online ? "online" : "offline",
      text: printer.online ? "came online" : "went offline",
    });
  // The machine is stored a second time because asShown needs the printer with its new fields, and
  // those were only just written.
  if (next.run) quarn.machines.put({ ...next, run: asShown(next.run, printer) });
  // The code set at the machine is compared with the one quarn knows. This has to be stored before
  // checkControl below, which reads the printer from the table again.
  if (accessCode !== undefined)
    quarn.printers.put({ ...printer, accessCodeRefused: next.accessCode !== next.knownCode });
  // A printer that refuses the access code takes no commands either.
  if ([accessCode, lanOnly, developerMode].some((told) => told !== undefined))
    checkControl(quarn, id);
}

/** One that is not heard from may be gone for good, whatever was on it. */
const isRemovable = (quarn: Quarn, { id, online }: Printer) =>
  !online || !quarn.machines.get(id)?.run;

/** Keeps it told. */
function followRemovable(quarn: Quarn): void {
  const tell = () => {
    for (const printer of quarn.printers.list()) {
      const removable = isRemovable(quarn, printer);
      // Writes only on a difference, as this puts into one of the very tables whose changes call
      // it.
      if (removable !== printer.removable) quarn.printers.put({ ...printer, removable });
    }
  };
  quarn.records.follow((touched) => {
    if (touched.has("printers") || touched.has("machines")) tell();
  });
  // Run once at the start too, so the flag is right before the first change to either table.
  quarn.change(tell);
}

/** The part of quarn that hears printers on the network runs. */
const listens = (quarn: Quarn) => quarn.note("listens", true);

function confirmTrays(quarn: Quarn): void {
  const confirmedAt = BigInt(quarn.clock.now());
  for (const printer of quarn.printers.list()) {
    // A printer that is offline says nothing, so its trays keep the time they were last confirmed.
    if (!printer.online) continue;
    const trays = printer.trays.map((tray) => ({ ...tray, confirmedAt }));
    quarn.printers.put({ ...printer, trays });
  }
}

export const printers: Feature = {
  services: [
    serve(PrinterService, (quarn) => ({
      listPrinters: () => ({ printers: quarn.printers.list() }),

      // Goes by the machines rather than the printers, so it finds ones not added yet. A machine
      // has to be both on and heard, and one already added stays in the list, marked as such.
      findPrinters: () => ({
        listening: listens(quarn).value,
        printers: quarn.machines
          .list()
          .filter(({ on, heard }) => on && heard)
          .map(({ id, name, model, host, lanOnly }) => ({
            serial: id,
            name,
            model,
            host: host + SIMULATED,
            lanOnly,
            added: quarn.printers.has(id),
          })),
      }),

      addPrinter: async (asked) => ({ printer: await add(quarn, asked) }),

      checkControl: async ({ printerId }) => {
        const { name, online } = found(quarn.printers.get(printerId), "the printer");
        if (!online) throw refusal(`${name} is offline`);
        await quarn.clock.takes(1000);
        // Looks the printer up again inside, because it may have been removed during the wait.
        return { printer: quarn.change(() => checkControl(quarn, printerId)) };
      },

      renamePrinter: ({ printerId, name }, context) => {
        const printer = found(quarn.printers.get(printerId), "the printer");
        if (!name.trim()) throw invalid("A printer has a name");
        // The same name, apart from spaces around it, is no change and leaves no line in the log.
        if (printer.name === name.trim()) return {};
        quarn.printers.put({ ...printer, name: name.trim() });
        const by = callerOf(quarn, context);
        note(quarn, { printerId, kind: "command", text: `renamed to ${name.trim()}`, by });
        return {};
      },

      removePrinter: ({ id }, context) => {
        const printer = found(quarn.printers.get(id), "the printer");
        if (!isRemovable(quarn, printer)) throw refusal(`${printer.name} has a print on it`);
        giveUp(quarn, id, callerOf(quarn, context), `${printer.name} was removed`);
        // Done while the printer is still in the table, because putPlate looks it up and throws
        // without it. It frees the plate for use on another printer.
        if (printer.buildPlate) putPlate(quarn, id, "", 0, "quarn");
        const machine = quarn.machines.get(id);
        // The machine itself stays, only without the code quarn had for it.
        if (machine) quarn.machines.put({ ...machine, knownCode: "" });
        takeOut(quarn, id);
        return {};
      },

      setBroken: ({ printerId, broken, note: words }, context) => {
        const printer = found(quarn.printers.get(printerId), "the printer");
        const by = callerOf(quarn, context);
        const text = words.trim();
        // Marking it mended needs no words; the log then says "marked mended".
        if (broken && !text) throw invalid("Say what is wrong with it");
        const at = BigInt(quarn.clock.now());
        const mark = { $typeName: "quarn.v1.Broken" as const, note: text, by, at };
        quarn.printers.put({ ...printer, broken: broken ? mark : undefined });
        note(quarn, {
          printerId,
          kind: broken ? "broken" : "mended",
          text: text || "marked mended",
          by,
        });
        // Comes after the mark is stored, and passes the same words on as the reason.
        if (broken) giveUp(quarn, printerId, by, text);
        return {};
      },

      setPlateClear: (asked, context) => {
        setPlateClear(quarn, asked, callerOf(quarn, context));
        return {};
      },

      clearErrors: ({ printerId }, context) => {
        const printer = found(quarn.printers.get(printerId), "the printer");
        // Sets aside the codes reported at this moment and leaves the errors themselves in place.
        // report drops a code from this list once the printer stops reporting it, so the same
        // fault blocks again when it returns.
        const codesAside = printer.errors.map(({ code }) => code);
        quarn.printers.put({ ...printer, codesAside });
        const text = `set aside ${codesAside.join(", ") || "nothing"}`;
        note(quarn, { printerId, kind: "codes", text, by: callerOf(quarn, context) });
        return {};
      },

      controlPrint: ({ printerId, action, jobId }, context) => {
        control(quarn, printerId, action, callerOf(quarn, context), jobId);
        return {};
      },

      jog: async ({ printerId, axis, millimeters }, context) => {
        const { homed, temperatures } = movable(quarn, printerId);
        // A temperature not known counts as 0, so the extruder stays put until a reading says the
        // nozzle is warm enough; exactly 170 will do.
        const nozzle = temperatures?.nozzle ?? 0;
        if (!AXES[axis] || !Number.isFinite(millimeters)) throw invalid("Say what to move");
        // Only X, Y and Z need homing; the extruder is held back by heat instead.
        if (axis !== Axis.E && !homed) throw refusal("Home it first");
        if (axis === Axis.E && nozzle < LEAST_NOZZLE)
          throw refusal(
            `The nozzle is at ${Math.round(nozzle)}°. It must be at ${LEAST_NOZZLE}° or more.`,
          );
        // The wait grows with the distance, whichever way it goes: 10 and -10 mm both take 100 +
        // 10 * 20 = 300.
        await quarn.clock.takes(100 + Math.abs(millimeters) * 20);
        const text = `moved ${AXES[axis]} by ${millimeters} mm`;
        note(quarn, { printerId, kind: "command", text, by: callerOf(quarn, context) });
        return {};
      },

      home: async ({ printerId }, context) => {
        movable(quarn, printerId);
        await quarn.clock.takes(3000);
        quarn.change(() => {
          // Asked again after the wait: if a print has started meanwhile, this throws and the
          // printer is not marked as homed.
          quarn.printers.put({ ...movable(quarn, printerId), homed: true });
          const by = callerOf(quarn, context);
          note(quarn, { printerId, kind: "command", text: "homed its axes", by });
        });
        return {};
      },

      setTray: async ({ printerId, tray, filamentId, color }, context) => {
        commanded(quarn, printerId);
        // Takes six hex digits after the #, in either case: "#FF8800" passes, the short "#f80"
        // does not.
        if (!/^#[0-9a-f]{6}$/i.test(color)) throw invalid("That is not a colour");
        // The printer takes it, and says so itself a moment later.
        await quarn.clock.takes(800);
        quarn.change(() => {
          // Read again, since other trays may have changed during the wait and an older copy would
          // undo that.
          const { printer } = commanded(quarn, printerId);
          const confirmedAt = BigInt(quarn.clock.now());
          // Changing what a tray holds does not change whether it is in use; a tray not listed yet
          // counts as not in use.
          const { active = false } = printer.trays.find(({ index }) => index === tray) ?? {};
          const now = trayWith(tray, filamentId, color, { active, confirmedAt });
          quarn.printers.put(withTray(printer, now));
          const text = `${trayName(now)} holds ${now.filament} in ${now.colorName || now.color}`;
          note(quarn, { printerId, kind: "filament", text, by: callerOf(quarn, context) });
        });
        return {};
      },

      listPrinterEvents: (asked) => linesBefore(quarn, asked),

      setBuildPlate: ({ printerId, buildPlateId, side }, context) => {
        putPlate(quarn, printerId, buildPlateId, side, callerOf(quarn, context));
        return {};
      },
      listBuildPlates: () => ({ plates: quarn.buildPlates.list() }),
      createBuildPlate: (plate) => ({ plate: createPlate(quarn, plate) }),
      updateBuildPlate: ({ plate }) => {
        updatePlate(quarn, plate);
        return {};
      },
      removeBuildPlate: ({ id }, context) => {
        removePlate(quarn, id, callerOf(quarn, context));
        return {};
      },

      listChangerKinds: () => ({ kinds: quarn.changerKinds.list() }),
      importChangerKind: ({ fileName, data, kindId }) => ({
        kinds: importKinds(quarn, fileName, data, kindId),
      }),
      updateChangerKind: ({ kind }) => {
        const { name = "", sort, id = "" } = kind ?? {};
        const known = found(quarn.changerKinds.get(id), "the kind of plate changer");
        if (!name.trim() || !sort) throw invalid("A kind of plate changer has a name and a sort");
        // Only the name and sort come from the caller; settings, models and source stay as stored.
        // putKind carries both on to the printers with this kind.
        putKind(quarn, { ...known, name: name.trim(), sort });
        return {};
      },
      setPlateChanger: ({ printerId, kindId, settings }, context) => {
        setChanger(quarn, printerId, kindId, settings, callerOf(quarn, context));
        return {};
      },
      loadPlates: ({ printerId, plates }, context) => {
        loadPlates(quarn, printerId, plates, callerOf(quarn, context));
        return {};
      },
    })),
  ],

  seed: seedPrinters,

  start(quarn) {
    followRemovable(quarn);
    quarn.every(TICK_MS, () => {
      const now = quarn.clock.now();
      for (const machine of quarn.machines.list()) {
        // Once its time has passed, both modes are switched on. setPrinter clears setUpAt along
        // with that, so it happens once, and the machine is followed again from the next tick.
        if (machine.setUpAt && machine.setUpAt < now)
          quarn.change(() => setPrinter(quarn, machine.id, { lanOnly: true, developerMode: true }));
        else follow(quarn, machine);
      }
    });
    confirmTrays(quarn);
    quarn.every(TRAYS_MS, () => confirmTrays(quarn));
    quarn.every(HOUR, () => {
      for (const { id, online, temperatures, wifiDbm } of quarn.printers.list()) {
        // Temperatures that are missing are logged as 0.
        const { nozzle = 0, bed = 0 } = temperatures ?? {};
        const text = `nozzle ${Math.round(nozzle)}°, plate ${Math.round(bed)}°, Wi-Fi ${wifiDbm} dBm`;
        if (online) note(quarn, { printerId: id, kind: "reading", text });
      }
    });
  },

  controls: (quarn) => ({
    speed: (speed: number) => {
      // Written this way round so that NaN is refused as well, which "speed <= 0" would let
      // through.
      if (!(speed > 0)) throw invalid("A speed is more than 0");
      setSpeed(quarn, speed);
      return undefined;
    },
    listens: (on: boolean) => {
      // Changes only what findPrinters says under "listening"; the machines it lists stay the
      // same.
      listens(quarn).value = on;
      return undefined;
    },
    printer: (id: string, { set = {} }: { set?: Record<string, unknown> }) => {
      quarn.change(() => setPrinter(quarn, id, set));
      return undefined;
    },
  }),
};
