import { Code, ConnectError, type Interceptor } from "@connectrpc/connect";
import { PAGE } from "../../bridge/headers";
import { SettingsService } from "../../protocol";
import { holdWork } from "../data/unsaved-work";
import { codeName, note } from "./telemetry";

/** A call this long or longer is reported as slow. */
const SLOW_MS = 2000;

/** Names the page, so that the shell can end its streams with it. */
export const naming: Interceptor = (next) => (request) => {
  request.header.set(PAGE, location.hash.slice(1) || "window");
  return next(request);
};

const hearers = new Set<() => void>();

/** Has `hear` called whenever the server has answered a call. */
export function onAnswer(hear: () => void): void {
  hearers.add(hear);
}

/** Tells that the server is there. */
export const answered: Interceptor = (next) => async (request) => {
  const answer = await next(request);
  for (const hear of hearers) hear();
  return answer;
};

/** Nothing else remembers these until the server has them: a print to queue, and why one failed. */
const ONLY_HERE = ["Enqueue", "MarkFailed"];

/** Has the application ask before it quits with such a request. */
export const holding: Interceptor = (next) => async (request) => {
  if (!ONLY_HERE.includes(request.method.name)) return next(request);
  holdWork(request, "requests");
  try {
    return await next(request);
  } finally {
    holdWork(request, "");
  }
};

/** Reports slow and failed calls. */
export const timing: Interceptor = (next) => async (request) => {
  if (request.stream || request.method === SettingsService.method.reportTelemetry) {
    return next(request);
  }
  const what = `/${request.service.typeName}/${request.method.name}`;
  const started = performance.now();
  const taken = () => performance.now() - started;
  try {
    const answer = await next(request);
    if (taken() >= SLOW_MS) note("slow", what, taken(), "", "");
    return answer;
  } catch (failure) {
    const { code, rawMessage } = ConnectError.from(failure);
    if (code !== Code.Canceled && !request.signal.aborted) {
      note("failed", what, taken(), codeName(code), rawMessage);
    }
    throw failure;
  }
};
