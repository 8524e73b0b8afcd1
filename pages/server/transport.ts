import type { DescService } from "@bufbuild/protobuf";
import { createClient } from "@connectrpc/connect";
import { createConnectTransport } from "@connectrpc/connect-web";
import { driveName } from "../../bridge/drive-name";
import { AWAY } from "../../bridge/headers";
import {
  BedService,
  ClientService,
  CloudAccountService,
  FolderService,
  HistoryService,
  LibraryService,
  lazily,
  NotificationService,
  OnshapeService,
  PairService,
  PrinterService,
  QueueService,
  SettingsService,
  SliceService,
  StatsService,
  TagService,
  TaskService,
  WatchService,
} from "../../protocol";
import { answered, holding, naming, timing } from "./interceptors";
import { deadline, following } from "./retries";

/** The shell answers here for the server. */
const API = "api://quarn";

export const transport = createConnectTransport({
  baseUrl: API,
  useBinaryFormat: true,
  // The first sees a call first: a followed call is timed once, over all its tries.
  interceptors: [naming, answered, timing, holding, following, deadline],
});

/** Made at its first call: a client needs all that describes its messages. */
const client = <Service extends DescService>(service: Service) =>
  lazily(() => createClient(service, transport));

export const printers = client(PrinterService);
export const queue = client(QueueService);
export const history = client(HistoryService);
export const stats = client(StatsService);
export const library = client(LibraryService);
export const slices = client(SliceService);
export const tasks = client(TaskService);
export const watch = client(WatchService);
export const beds = client(BedService);
export const folders = client(FolderService);
export const onshape = client(OnshapeService);
export const settings = client(SettingsService);
export const inbox = client(NotificationService);
export const pair = client(PairService);
export const tags = client(TagService);
export const clients = client(ClientService);
export const account = client(CloudAccountService);

/** The address of a stored file. */
export function blobUrl(sha256: string): string {
  return `${API}/blobs/${sha256}`;
}

/** The address of a printer's camera picture; a new `tick` gives a new picture. */
export function cameraUrl(printerId: string, tick: number): string {
  return `${API}/camera/${printerId}?t=${tick}`;
}

/** A stored file's bytes. */
export async function blobBytes(sha256: string): Promise<Uint8Array<ArrayBuffer>> {
  const answer = await fetch(blobUrl(sha256));
  if (answer.ok) return new Uint8Array(await answer.arrayBuffer());
  const away = answer.headers.get(AWAY);
  if (away) throw new Error(`On ${driveName(away)}, which is not connected`);
  throw new Error(`could not fetch the file (${answer.status})`);
}
