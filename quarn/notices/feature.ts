/*
 * Puts notifications and tasks before clients, and keeps the notifications moving with two timers.
 * An answer is first checked by `question`; most are then carried out within one `quarn.change`,
 * while "move" first waits for the beds to be moved. Meanwhile its id stands in the set of
 * `answersFollowed`, which makes `question` refuse a second answer.
 */
import { fromJson, type JsonObject } from "@bufbuild/protobuf";
import { NotificationSchema, NotificationService, TaskSchema, TaskService } from "../../protocol";
import { callerOf, type Feature, serve } from "../feature";
import { moveBeds } from "../library/following";
import { answer, answersFollowed, expireOld, listed, notify, question, see } from "./notifications";
import { seedNotices } from "./seed";
import { sendingOf } from "./sending";
import { tasksOf } from "./tasks";
import { followWaits } from "./waiting-printers";

const EXPIRE_EVERY_MS = 60_000;
const SEND_EVERY_MS = 1000;
const LISTED = 50;

export const notices: Feature = {
  services: [
    serve(NotificationService, (quarn) => ({
      // A limit of 0 counts as none given and becomes 50. As `listed` puts open questions first,
      // the cut takes closed notices before open ones.
      listNotifications: ({ limit }) => ({
        notifications: listed(quarn).slice(0, limit || LISTED),
      }),
      answerNotification: ({ id, choice, device }, context) => {
        const by = callerOf(quarn, context);
        const { entryId } = question(quarn, id, choice);
        const done = () => {
          quarn.change(() => answer(quarn, id, choice, device, by));
          return {};
        };
        // All else is done at once, so that what is refused has changed nothing.
        if (!entryId || choice !== "move") return done();
        // The id must leave the set before `done` runs, because `answer` calls `question` again
        // and would be refused. When the move fails, `done` is skipped and the question stays
        // open.
        const followed = answersFollowed(quarn);
        followed.add(id);
        return moveBeds(quarn, entryId, by)
          .finally(() => followed.delete(id))
          .then(done);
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
  ],
  seed: seedNotices,
  start(quarn) {
    followWaits(quarn);
    quarn.every(EXPIRE_EVERY_MS, () => expireOld(quarn));
    // One call sends one notification at most, and does nothing while an earlier one is still
    // being sent.
    quarn.every(SEND_EVERY_MS, () => void sendingOf(quarn).sendNext());
  },
  controls: (quarn) => ({
    notify: (notice: JsonObject) => {
      const { id } = notify(quarn, fromJson(NotificationSchema, notice));
      return { id };
    },
    task: (task: JsonObject) => {
      const { id } = tasksOf(quarn).put(fromJson(TaskSchema, task));
      return { id };
    },
  }),
};
