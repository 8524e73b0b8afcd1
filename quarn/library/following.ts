import { type Entry, OnshapeEagerness } from "../../protocol";
import { notify, withdraw } from "../notices/notifications";
import type { Quarn } from "../quarn";
import { onshapeSettings } from "../settings/settings";
import { checkUpdate } from "./checks";
import { libraryOf } from "./library";
import { bedsWith, updatePart } from "./updates";

/** A part is checked again after this long when nobody opens its page. */
const CHECK_AGAIN_MS = 3_600_000;

const LOOK_EVERY_MS = 10_000;

const MOVES = [
  { id: "move", label: "Move them onto it" },
  { id: "leave", label: "Leave them" },
];

/** Also when the clock was set back since the last check. */
const isDue = ({ onshape, update }: Entry, now: number) =>
  Boolean(onshape?.workspaceId || onshape?.versionId) &&
  Math.abs(now - Number(update?.checkedAt ?? 0)) >= CHECK_AGAIN_MS;

/** Checks parts taken from Onshape when it is time, and tells what changed since. */
function checkDue(quarn: Quarn): void {
  const { eagerness, autoUpdate } = onshapeSettings(quarn);
  if (eagerness !== OnshapeEagerness.NORMAL && eagerness !== OnshapeEagerness.EAGER) return;
  const now = quarn.clock.now();
  const due = quarn.entries.list().filter((entry) => isDue(entry, now));
  if (due.length === 0) return;
  quarn.change(() => {
    for (const entry of due) {
      const { name, id, onshape, update } = checkUpdate(quarn, entry);
      if (!update?.changed || entry.update?.changed) continue;
      if (onshape?.versionId) {
        const title = `${name} has a newer version`;
        const body = `${update.versionName} changes it in Onshape. Beds keep the version they hold until you move them.`;
        notify(quarn, { title, body, entryId: id });
      } else if (!autoUpdate) {
        const body = "Beds keep the revision they hold until you bring in the new one.";
        notify(quarn, { title: `${name} has changed in Onshape`, body, entryId: id });
      }
    }
  });
}

/** The beds still to print that hold an older revision of a part. */
const bedsBehind = (quarn: Quarn, entryId: string) =>
  bedsWith(quarn, entryId).filter(({ behind, suggested }) => behind && suggested);

/** Brings in a part that changed in its workspace, and asks about the beds. */
async function bringChanged(quarn: Quarn, { id, name }: Entry): Promise<void> {
  const { created, revision } = await updatePart(quarn, id, [], "quarn");
  if (!created || !revision) return;
  quarn.change(() => {
    withdraw(quarn, ({ entryId, choices }) => entryId === id && choices.length > 0);
    const beds = bedsBehind(quarn, id).map(({ title }) => title);
    const brought = `quarn brought in revision ${revision.number}.`;
    notify(quarn, {
      title: `${name} has changed in Onshape`,
      body: beds.length
        ? `${brought} Move the beds still to print onto it?\n${beds.join(", ")}`
        : brought,
      choices: beds.length ? MOVES : [],
      entryId: id,
      pictureSha256: revision.thumbnailSha256 ? [revision.thumbnailSha256] : [],
    });
  });
}

/** What a person chose to have done about the beds that hold an older revision. */
export async function moveBeds(quarn: Quarn, entryId: string, by: string): Promise<void> {
  const behind = bedsBehind(quarn, entryId).map(({ bedId }) => bedId);
  const { beds } = await updatePart(quarn, entryId, behind, by);
  const { name } = libraryOf(quarn).entry(entryId);
  for (const { title, error, replaced, unpainted, unmarked } of beds) {
    if (error) notify(quarn, { title: `${title} was not moved onto the new ${name}`, body: error });
    const body = [
      replaced && `With its new shape, ${name} did not fit where it was and was placed again.`,
      unpainted && `The supports painted on ${name} were for its old shape and are gone.`,
      unmarked && `The new shape of ${name} has no flat face where its text or id was put.`,
    ].filter(Boolean);
    if (body.length > 0)
      notify(quarn, { title: `Look at ${title} before it prints`, body: body.join(" ") });
  }
}

/** Keeps parts up to date with Onshape as far as the settings say. */
export function followOnshape(quarn: Quarn): void {
  /** Which check each part was last brought in after: one that fails waits for the next. */
  const tried = new Map<string, bigint>();
  let isBusy = false;
  const look = async () => {
    checkDue(quarn);
    if (!onshapeSettings(quarn).autoUpdate) return;
    for (const entry of quarn.entries.list()) {
      const { id, onshape, update } = entry;
      if (!update?.changed || !onshape?.workspaceId || tried.get(id) === update.checkedAt) continue;
      tried.set(id, update.checkedAt);
      await bringChanged(quarn, entry);
    }
  };
  quarn.every(LOOK_EVERY_MS, () => {
    if (isBusy) return;
    isBusy = true;
    look()
      .catch((error: unknown) => quarn.isClosed || console.error(`following Onshape: ${error}`))
      .finally(() => {
        isBusy = false;
      });
  });
}
