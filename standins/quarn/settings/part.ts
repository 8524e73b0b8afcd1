/*
 * Answers calls about settings, storage, notifications, tasks, statistics and clients by unpacking
 * the message and handing it to the module that holds the state; nothing is kept here. Calls that
 * only change something reply with an empty object, so a failure reaches the caller only as a
 * thrown error. `start` sets the storage going and the regular expiry of old notifications, while
 * `controls` puts notices and tasks in directly from plain JSON.
 */
import { fromJson, type JsonObject } from "@bufbuild/protobuf";
import type { HandlerContext } from "@connectrpc/connect";
import {
  ClientService,
  CloudAccountService,
  NotificationSchema,
  NotificationService,
  SettingsService,
  StatsService,
  TaskSchema,
  TaskService,
  Topic,
} from "../../../protocol";
import { allClients, heartbeat, register, requestUpdate, revoke } from "../clients/clients";
import { answer, expireOld, newestFirst, notify, see } from "../notices/notifications";
import { tasksOf } from "../notices/tasks";
import { callerOf, type Part, serve } from "../part";
import type { Quarn } from "../quarn";
import { filesOf } from "../queue/prints-kept";
import { refusal } from "../refusals";
import { statistics } from "../statistics/statistics";
import { seedRest } from "./seed";
import {
  allSettings,
  checkRegistry,
  setCheckEvery,
  setMaterialDefaults,
  setOnshape,
  setReach,
  setRegistry,
  setViewControls,
  setVision,
} from "./settings";
import { storageOf } from "./storage";

/**
 * A sliding 30 days, 2,592,000,000 ms, and not a calendar month.
 */
const MONTH = 30 * 24 * 3_600_000;
const EXPIRE_EVERY_MS = 60_000;
const NOTICES = 50;

/** How many camera pictures were looked at in the last month, and ever. */
function looks(quarn: Quarn): { month: number; total: number } {
  // The times are turned into plain numbers here, because the clock's time they are compared with
  // is one.
  const times = filesOf(quarn)
    .details.list()
    .flatMap(({ checks }) => checks.map(({ at }) => Number(at)));
  // With the clock at 3,000,000,000 this gives 408,000,000: a check at 408,000,001 counts for the
  // month, one at exactly 408,000,000 only in the total.
  const since = quarn.clock.now() - MONTH;
  return { month: times.filter((at) => at > since).length, total: times.length };
}

/**
 * Gives null when the request has no such header, and that is passed on as it is to whoever
 * registers or reports.
 */
const credentialOf = ({ requestHeader }: HandlerContext) => requestHeader.get("Authorization");

/** A quarn knows its computers; accounts are the account service's. */
const noAccounts = (): never => {
  // Since it always throws, its type is `never`, which lets the one function stand in for methods
  // with different replies.
  throw refusal("This quarn is not an account: sign in at the account service");
};

export const rest: Part = {
  services: [
    serve(SettingsService, (quarn) => ({
      // The looks are counted anew from the kept prints at each call, so there is no counter to
      // keep in step.
      getSettings: () => allSettings(quarn, looks(quarn)),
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
      // Unlike the setters around it, this one hands back a result, which goes out as `resliced`.
      setMaterialDefaults: ({ defaults }) => ({ resliced: setMaterialDefaults(quarn, defaults) }),
      setOnshapeSettings: (change) => {
        setOnshape(quarn, change);
        return {};
      },
      setReach: ({ address, key }) => {
        setReach(quarn, address, key);
        return {};
      },
      setRegistry: ({ url, key }) => {
        setRegistry(quarn, url, key);
        return {};
      },
      checkRegistry: () => checkRegistry(quarn),
      getStorage: () => ({ storage: storageOf(quarn).report() }),
      moveStorage: ({ folder }) => {
        // Returns once the move has begun, while the files are carried in the background. A folder
        // that is refused throws before that, so the caller still hears of it. An empty folder
        // calls the files back to the quarn's own place.
        storageOf(quarn).moveTo(folder);
        return {};
      },
      // A file on a drive that is away is answered with `missing` and where it is, not with an
      // error.
      locateFile: ({ sha256 }) => storageOf(quarn).locate(sha256),
      reportTelemetry: () => ({}),
    })),
    serve(NotificationService, (quarn) => ({
      // A limit left out arrives as 0, which `||` turns into 50, whereas `??` would give an empty
      // list; a limit of 20 stays 20.
      listNotifications: ({ limit }) => ({
        notifications: newestFirst(quarn).slice(0, limit || NOTICES),
      }),
      answerNotification: ({ id, choice, device }, context) => {
        answer(quarn, id, choice, device, callerOf(quarn, context));
        return {};
      },
      seeNotifications: ({ ids }) => {
        see(quarn, ids);
        return {};
      },
      attend: () => ({}),
    })),
    serve(TaskService, (quarn) => ({
      listTasks: () => ({ tasks: tasksOf(quarn).list(), finished: tasksOf(quarn).finished }),
    })),
    serve(StatsService, (quarn) => ({
      getStats: ({ from, to, zone }) => statistics(quarn, Number(from), Number(to), zone),
    })),
    serve(ClientService, (quarn) => ({
      registerClient: (client, context) => {
        register(quarn, credentialOf(context), client);
        return {};
      },
      heartbeatClient: (told, context) => ({
        client: heartbeat(quarn, credentialOf(context), told),
      }),
      listClients: () => ({ clients: allClients(quarn) }),
      requestClientUpdate: ({ operationId }) => {
        requestUpdate(quarn, operationId);
        return {};
      },
      revokeClient: ({ clientId }) => {
        revoke(quarn, clientId);
        return {};
      },
    })),
    serve(CloudAccountService, () => ({
      beginCloudSignIn: noAccounts,
      pollCloudSignIn: noAccounts,
      revokeCloudCredential: noAccounts,
      getCloudAccount: noAccounts,
    })),
  ],
  seed: seedRest,
  start(quarn) {
    storageOf(quarn).start();
    quarn.every(EXPIRE_EVERY_MS, () => expireOld(quarn));
  },
  controls: (quarn) => ({
    /** The drive that holds the files is taken away; no name brings it back. */
    drive: (name: string) => {
      quarn.blobs.away = name;
      quarn.changes.tell(Topic.STORAGE);
      quarn.changes.send();
      return {};
    },
    notify: (notice: JsonObject) => {
      // `fromJson` throws on JSON that does not fit the schema, so nothing is put in then.
      const { id } = notify(quarn, fromJson(NotificationSchema, notice));
      return { id };
    },
    task: (task: JsonObject) => {
      const { id } = tasksOf(quarn).put(fromJson(TaskSchema, task));
      return { id };
    },
  }),
};
