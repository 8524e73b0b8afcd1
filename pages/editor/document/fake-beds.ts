import { create } from "@bufbuild/protobuf";
import { Code, ConnectError, type ConnectRouter } from "@connectrpc/connect";
import {
  type Bed,
  BedSchema,
  BedService,
  BedsMovedSchema,
  type SaveSetsRequest,
} from "../../../protocol";

/** How a save is refused whose beds or folder others have taken elsewhere. */
export const movedAway = (message: string): ConnectError =>
  new ConnectError(message, Code.Aborted, undefined, [{ desc: BedsMovedSchema, value: {} }]);

/** For tests: keeps beds as the server does, every set of a save whole and on its version, or none. */
export class FakeBeds {
  beds: Bed[];
  /** Calls that reached it, such as "listBeds". */
  calls: string[] = [];
  saves: SaveSetsRequest[] = [];
  /** Says why a save is refused. */
  refuses: (request: SaveSetsRequest) => string | ConnectError | undefined = () => undefined;
  /** Awaited before a save is taken, and after it. */
  before = async () => {};
  after = async () => {};
  /** What becomes of a bed that is saved. */
  kept = (bed: Bed): Bed => bed;
  /** Makes a new bed. */
  made = async (folderId: string): Promise<Bed> => create(BedSchema, { folderId });
  versionsFail = false;
  /** Refuses to list where something asked for is gone, in place of leaving it out. */
  missesGone = false;
  /** Awaited before the versions are told as they were when asked. */
  beforeVersions = async () => {};
  /** Awaited before it goes back to a version. */
  beforeRestore = async () => {};
  readonly #answers = new Map<string, Bed[]>();
  /** By set: its beds as each save left them, and who made it. */
  readonly #versions = new Map<string, { number: number; beds: Bed[]; by: string }[]>();
  /** By set: a deleted one keeps its own. */
  readonly #numbers = new Map<string, number>();

  constructor(...beds: Bed[]) {
    this.beds = beds;
    for (const groupId of new Set(beds.map((bed) => bed.groupId))) this.#keep(groupId, "");
  }

  #keep(groupId: string, by: string): void {
    const version = { number: this.version(groupId), beds: this.#in(groupId), by };
    this.#versions.set(groupId, [...(this.#versions.get(groupId) ?? []), version]);
  }

  /** Another computer saves a set. */
  change(groupId: string, beds: Bed[], by = "another"): void {
    const version = this.#next(groupId);
    const others = this.beds.filter((bed) => bed.groupId !== groupId);
    this.beds = [...others, ...beds.map((bed) => ({ ...bed, groupId, version }))];
    this.#keep(groupId, by);
  }

  version(groupId: string): number {
    return Math.max(
      this.#numbers.get(groupId) ?? 0,
      ...this.#in(groupId).map((bed) => bed.version),
    );
  }

  #in(groupId: string): Bed[] {
    return this.beds.filter((bed) => bed.groupId === groupId);
  }

  #next(groupId: string): number {
    const version = this.version(groupId) + 1;
    this.#numbers.set(groupId, version);
    return version;
  }

  #save({ requestId, sets }: SaveSetsRequest): Bed[] {
    const known = this.#answers.get(requestId);
    if (known) return known;
    for (const { groupId, version, beds } of sets) {
      const isNew = version === 0 && this.#in(groupId).length === 0;
      if (!isNew && this.version(groupId) !== version)
        throw new ConnectError("Hooks has changed since", Code.FailedPrecondition);
      const isHere = ({ id }: Bed) =>
        this.beds.every((bed) => bed.id !== id || bed.groupId === groupId);
      if (!beds.every(isHere)) throw movedAway("Hooks is in another folder now");
    }
    const groups = new Set(sets.map(({ groupId }) => groupId));
    const saved = sets.flatMap(({ groupId, beds }) => {
      const version = this.#next(groupId);
      // A second bed at the top goes into a folder with the first.
      const isNew = groupId.startsWith("top") && beds.length > 1;
      const folder = { groupId: `folder of ${groupId}`, folderId: `folder of ${groupId}` };
      if (isNew) this.#versions.set(folder.groupId, this.#versions.get(groupId) ?? []);
      return beds.map((bed) => ({ ...this.kept(bed), ...(isNew && folder), version }));
    });
    this.beds = [...this.beds.filter(({ groupId }) => !groups.has(groupId)), ...saved];
    this.#answers.set(requestId, saved);
    for (const groupId of new Set([...groups, ...saved.map((bed) => bed.groupId)]))
      this.#keep(groupId, "me");
    return saved;
  }

  routes = (router: ConnectRouter): void => {
    router.service(BedService, {
      listBeds: ({ ids, groupIds }) => {
        this.calls.push("listBeds");
        const isAsked = (bed: Bed) => ids.includes(bed.id) || groupIds.includes(bed.groupId);
        const isThere = (id: string) => this.beds.some((bed) => [bed.id, bed.groupId].includes(id));
        if (this.missesGone && ![...ids, ...groupIds].every(isThere))
          throw new ConnectError("Bed not found", Code.InvalidArgument);
        return { beds: this.beds.filter(isAsked) };
      },
      createBed: async ({ folderId }) => {
        const bed = await this.made(folderId);
        this.beds = [...this.beds, bed];
        return { bed };
      },
      copyBed: ({ bedId }) => {
        const copied = this.beds.find(({ id }) => id === bedId);
        return copied ? { bed: { ...copied, id: `copy of ${bedId}` } } : {};
      },
      saveSets: async (request) => {
        this.saves.push(request);
        await this.before();
        const refusal = this.refuses(request);
        if (refusal) {
          throw typeof refusal === "string"
            ? new ConnectError(refusal, Code.FailedPrecondition)
            : refusal;
        }
        const beds = this.#save(request);
        await this.after();
        return { beds };
      },
      listBedVersions: async ({ groupId }) => {
        if (this.versionsFail) throw new ConnectError("The connection dropped", Code.Unavailable);
        const versions = (this.#versions.get(groupId) ?? []).map(({ number, by }) => ({
          number,
          at: BigInt(number),
          by,
        }));
        const current = this.version(groupId);
        await this.beforeVersions();
        return { versions, current };
      },
      restoreBedVersion: async ({ groupId, number, version }) => {
        await this.beforeRestore();
        if (version > 0 && this.version(groupId) !== version)
          throw new ConnectError("Hooks has changed since", Code.Aborted);
        const wanted = this.#versions.get(groupId)?.find((one) => one.number === number);
        this.change(groupId, wanted?.beds ?? [], "me");
        return { beds: this.#in(groupId) };
      },
    });
  };
}
