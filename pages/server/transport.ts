import { createClient } from "@connectrpc/connect";
import { createConnectTransport } from "@connectrpc/connect-web";
import { driveName } from "../../bridge/drive-name";
import {
  BedService,
  ClientService,
  CloudAccountService,
  FolderService,
  HistoryService,
  LibraryService,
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
import { answered, deadline, following, naming, timing } from "./interceptors";

/** The shell answers here for the server. */
export const API = "api://quarn";

export const transport = createConnectTransport({
  baseUrl: API,
  useBinaryFormat: true,
  // The first sees a call first: a followed call is timed once, over all its tries.
  interceptors: [naming, answered, timing, following, deadline],
});

export const printers = createClient(PrinterService, transport);
export const queue = createClient(QueueService, transport);
export const history = createClient(HistoryService, transport);
export const stats = createClient(StatsService, transport);
export const library = createClient(LibraryService, transport);
export const slices = createClient(SliceService, transport);
export const tasks = createClient(TaskService, transport);
export const watch = createClient(WatchService, transport);
export const beds = createClient(BedService, transport);
export const folders = createClient(FolderService, transport);
export const onshape = createClient(OnshapeService, transport);
export const settings = createClient(SettingsService, transport);
export const inbox = createClient(NotificationService, transport);
export const pair = createClient(PairService, transport);
export const tags = createClient(TagService, transport);
export const clients = createClient(ClientService, transport);
export const account = createClient(CloudAccountService, transport);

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
  const away = answer.headers.get("X-Quarn-Away");
  if (away) throw new Error(`On ${driveName(away)}, which is not connected`);
  throw new Error(`could not fetch the file (${answer.status})`);
}
