import {
  create,
  type DescMessage,
  fromJson,
  type JsonObject,
  type MessageInitShape,
  type MessageShape,
  toJson,
} from "@bufbuild/protobuf";
import {
  GetSettingsResponseSchema,
  SettingsService,
  StorageReportSchema,
  Topic,
} from "../../protocol";
import { type Feature, serve } from "../feature";
import { sendingOf } from "../notices/sending";
import { askedAgain } from "../onshape/registered";
import type { Quarn } from "../quarn";
import { spending } from "../queue/looks";
import {
  allSettings,
  checkRegistry,
  limitKey,
  setCheckEvery,
  setMaterialDefaults,
  setOnshape,
  setReach,
  setRegistry,
  setViewControls,
  setVision,
} from "./settings";
import { storageOf } from "./storage";

type Played = "settings" | "storage";

/** What whoever drives the simulation has be answered, to see what else seldom happens. */
const played = (quarn: Quarn, what: Played) => quarn.note<JsonObject>(`played ${what}`, {});

/** An answer with the parts that are played in their place. */
function shown<S extends DescMessage>(
  quarn: Quarn,
  what: Played,
  schema: S,
  answer: MessageInitShape<S>,
): MessageShape<S> {
  const all = toJson(schema, create(schema, answer)) as JsonObject;
  for (const [name, part] of Object.entries(played(quarn, what).value)) {
    const isPart = part !== null && typeof part === "object" && !Array.isArray(part);
    all[name] = isPart ? { ...(all[name] as JsonObject), ...part } : part;
  }
  return fromJson(schema, all);
}

export const settings: Feature = {
  services: [
    serve(SettingsService, (quarn) => ({
      getSettings: () =>
        shown(
          quarn,
          "settings",
          GetSettingsResponseSchema,
          allSettings(quarn, spending(quarn), sendingOf(quarn).problem),
        ),
      setViewControls: ({ controls }) => {
        setViewControls(quarn, controls);
        return {};
      },
      setCheckEvery: ({ seconds }) => {
        setCheckEvery(quarn, seconds);
        return {};
      },
      setVision: (change) => {
        setVision(quarn, change);
        return {};
      },
      setMaterialDefaults: ({ defaults }) => ({ resliced: setMaterialDefaults(quarn, defaults) }),
      setOnshapeSettings: (change) => {
        setOnshape(quarn, change);
        return {};
      },
      setReach: ({ address, key }) => {
        setReach(quarn, address, key);
        sendingOf(quarn).startAnew();
        return {};
      },
      setRegistry: ({ url, key }) => {
        setRegistry(quarn, url, key);
        return {};
      },
      checkRegistry: async () => {
        await checkRegistry(quarn);
        return askedAgain(quarn);
      },
      getStorage: async () => ({
        storage: shown(quarn, "storage", StorageReportSchema, await storageOf(quarn).report()),
      }),
      moveStorage: ({ folder }) => {
        storageOf(quarn).moveTo(folder);
        return {};
      },
      locateFile: ({ sha256 }) => storageOf(quarn).locate(sha256),
      reportTelemetry: () => ({}),
    })),
  ],
  seed(quarn, seed) {
    if (seed === "empty") return;
    setVision(quarn, { key: "sk-or-v1-a-key-for-the-simulation" });
    limitKey(quarn, 5);
    setRegistry(quarn, "https://parts.example", "a key for the simulation");
  },
  start: (quarn) => storageOf(quarn).start(),
  controls: (quarn) => ({
    /** Parts of the settings, in JSON, that are answered in place of what is kept; {} for none. */
    settings: (parts: JsonObject) => {
      played(quarn, "settings").value = parts;
      return {};
    },
    /** The same of the storage report, as {"move":{"problem":"The disk is full"}}. */
    storage: (parts: JsonObject) => {
      played(quarn, "storage").value = parts;
      quarn.changes.tell(Topic.STORAGE);
      quarn.changes.send();
      return {};
    },
  }),
};
