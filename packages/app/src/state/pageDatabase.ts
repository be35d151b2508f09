import { withAddresses, withFiles } from "../util/pictures";

/** A table of the browser's database, for what is too large for the key-value storage. All windows share it. */
export interface DatabaseTable {
  read(key: string): Promise<unknown>;
  /** In one step with it, removes the records that it replaces. */
  write(key: string, value: unknown, replaced?: IDBKeyRange): Promise<void>;
  remove(key: string): Promise<void>;
  keys(): Promise<readonly string[]>;
}

function openDatabase(name: string, table: string, onClose: () => void): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(name, 1);
    request.onupgradeneeded = () => request.result.createObjectStore(table);
    request.onsuccess = () => {
      const database = request.result;
      database.onclose = onClose;
      database.onversionchange = () => {
        database.close();
        onClose();
      };
      resolve(database);
    };
    request.onerror = () => reject(request.error);
    request.onblocked = () => reject(new Error("The database is blocked"));
  });
}

const underWay = new Set<Promise<unknown>>();

function track<T>(operation: Promise<T>): Promise<T> {
  underWay.add(operation);
  return operation.finally(() => underWay.delete(operation));
}

/** Begins when all that is being written by now, to whatever table, is on the disk. */
export function inTurn<T>(operation: () => Promise<T>): Promise<T> {
  return track(Promise.allSettled(underWay).then(operation));
}

/** Each database has one table. Every operation may fail: the browser refuses or has no room. */
export function openTable(name: string, table: string): DatabaseTable {
  let opened: Promise<IDBDatabase> | undefined;
  const forget = () => {
    opened = undefined;
  };
  const use = async <T>(mode: IDBTransactionMode, ask: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> => {
    if (!opened) {
      opened = openDatabase(name, table, forget);
      opened.catch(forget);
    }
    const transaction = (await opened).transaction(table, mode);
    const request = ask(transaction.objectStore(table));
    // Else the change might be lost if the window is closed next. What is only read must not be cut short: Chromium would
    // call a large record complete before it has it.
    if (mode === "readwrite") transaction.commit();
    return new Promise<T>((resolve, reject) => {
      transaction.oncomplete = () => resolve(request.result);
      transaction.onerror = () => reject(transaction.error);
      transaction.onabort = () => reject(transaction.error);
    });
  };
  return {
    read: async (key) => withAddresses(await use<unknown>("readonly", (store) => store.get(key))),
    write(key, value, replaced) {
      const put = (store: IDBObjectStore) => {
        if (replaced) store.delete(replaced);
        return store.put(withFiles(value), key);
      };
      return track(use("readwrite", put).then(() => {}));
    },
    remove: (key) => use("readwrite", (store) => store.delete(key)),
    keys: async () => (await use("readonly", (store) => store.getAllKeys())).map(String),
  };
}
