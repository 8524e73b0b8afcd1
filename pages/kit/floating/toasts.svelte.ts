const TOAST_MS = 4000;
const MOST = 3;

export interface Toast {
  id: number;
  text: string;
  /** Makes the toast pressable: it closes, and leads on. */
  onclick?: (() => void) | undefined;
  ms: number;
  tone: "info" | "success";
}

/** The toasts of this page, oldest first. */
class Toasts {
  list = $state.raw<readonly Toast[]>([]);
}

export const toasts = new Toasts();

let last = 0;

/** Says for a few seconds that something the person asked for has been done. */
export function toast({
  text,
  onclick,
  ms = TOAST_MS,
  tone = "info",
}: Pick<Toast, "text"> & Partial<Omit<Toast, "id">>): void {
  toasts.list = [...toasts.list, { id: ++last, text, onclick, ms, tone }].slice(-MOST);
}

export function closeToast(id: number): void {
  toasts.list = toasts.list.filter((toast) => toast.id !== id);
}

/** Closes the toast that an element shows when its time is up; resting on it stops the time. */
export function closeInTime({ id, ms }: Toast): (element: HTMLElement) => () => void {
  return (element) => {
    let left = ms;
    let since = 0;
    let timer: ReturnType<typeof setTimeout>;
    const go = () => {
      since = performance.now();
      timer = setTimeout(closeToast, left, id);
    };
    const rest = () => {
      clearTimeout(timer);
      left -= performance.now() - since;
    };
    go();
    element.addEventListener("pointerenter", rest);
    element.addEventListener("pointerleave", go);
    return () => {
      clearTimeout(timer);
      element.removeEventListener("pointerenter", rest);
      element.removeEventListener("pointerleave", go);
    };
  };
}
