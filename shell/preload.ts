import { contextBridge, ipcRenderer, webUtils } from "electron";
import type { Bridge, Pushes } from "../bridge/bridge";
import { messages, type PushName, pushes, requests } from "../bridge/channels";
import type { Navigation } from "../bridge/navigation";

type Listener<Name extends PushName> = (...args: Pushes[Name]) => void;

/** A listener never sees the channel's own event record. */
function follow<Name extends PushName>(name: Name) {
  return (listener: Listener<Name>) => {
    const told = (_event: unknown, ...args: unknown[]) => listener(...(args as Pushes[Name]));
    ipcRenderer.on(pushes[name], told);
    return () => void ipcRenderer.off(pushes[name], told);
  };
}

/**
 * The first texts can arrive before anybody on the page listens. They are kept, and handed over one
 * turn after the first listener came, so that those who subscribe in the same breath get them too.
 */
function followNavigation() {
  const listeners = new Set<{ hear: Listener<"navigate"> }>();
  const waiting: Navigation[] = [];
  const handOver = () => {
    if (listeners.size === 0) return;
    for (const to of waiting.splice(0)) for (const { hear } of listeners) hear(to);
  };
  ipcRenderer.on(pushes.navigate, (_event, to: Navigation) => {
    waiting.push(to);
    setTimeout(handOver);
  });
  return (hear: Listener<"navigate">) => {
    const listener = { hear };
    listeners.add(listener);
    if (waiting.length > 0) setTimeout(handOver);
    return () => void listeners.delete(listener);
  };
}

/** One function for each operation of a table of channels. */
const each = <Name extends string, Operation>(
  table: Record<Name, string>,
  make: (channel: string) => Operation,
) =>
  Object.fromEntries(
    Object.entries<string>(table).map(([name, channel]) => [name, make(channel)]),
  ) as Record<Name, Operation>;

const bridge: Bridge = {
  ...each(
    requests,
    (channel) =>
      (...args: unknown[]) =>
        ipcRenderer.invoke(channel, ...args),
  ),
  ...each(
    messages,
    (channel) =>
      (...args: unknown[]) =>
        ipcRenderer.send(channel, ...args),
  ),
  onNavigate: followNavigation(),
  onShown: follow("shown"),
  onOpened: follow("opened"),
  onOnshapeLogin: follow("onshapeLoginChanged"),
  onOnshapeQueue: follow("onshapeQueueChanged"),
  onOnboarding: follow("onboardingChanged"),
  onUpdates: follow("updatesChanged"),
  onAnalytics: follow("analyticsChanged"),
  pathForFile: (file) => webUtils.getPathForFile(file),
};

contextBridge.exposeInMainWorld("quarn", bridge);
