// Pictures from Onshape that never change, kept on this computer. Where there is no store, or it
// fails, nothing was kept: the pictures are asked for again.

const TABLE = "pictures";

/** A store that holds more when it is opened is emptied. */
const KEPT_MOST = 2000;

let store: Promise<IDBDatabase | undefined> | undefined;

function pictureStore(): Promise<IDBDatabase | undefined> {
  store ??= open().catch(() => undefined);
  return store;
}

async function open(): Promise<IDBDatabase> {
  const opening = indexedDB.open("quarn-onshape-pictures", 1);
  opening.onupgradeneeded = () => opening.result.createObjectStore(TABLE);
  const opened = await answer(opening);
  try {
    const table = tableOf(opened, "readwrite");
    if ((await answer(table.count())) > KEPT_MOST) await answer(table.clear());
  } catch {
    // It is as good as it was.
  }
  return opened;
}

const tableOf = (store: IDBDatabase, mode: IDBTransactionMode) =>
  store.transaction(TABLE, mode).objectStore(TABLE);

function answer<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

export async function kept(link: string): Promise<Blob | undefined> {
  try {
    const opened = await pictureStore();
    const found: unknown = opened && (await answer(tableOf(opened, "readonly").get(link)));
    return found instanceof Blob ? found : undefined;
  } catch {
    return undefined;
  }
}

export async function keep(link: string, image: Blob): Promise<void> {
  try {
    const opened = await pictureStore();
    if (opened) await answer(tableOf(opened, "readwrite").put(image, link));
  } catch {
    // It is asked for again in the next run.
  }
}
