import { expect, test } from "vitest";
import { createUpdateStore, type UpdateBridge, updateControlModel, updateErrorHint } from "./store";

type HostListener = Parameters<UpdateBridge["onUpdateState"]>[0];

/** What the host sends is plain JSON. */
const asJson = (value: unknown) => JSON.parse(JSON.stringify(value ?? null));

/** A host whose answers come when the test says so. */
function testHost() {
  let listener: HostListener = () => {};
  const calls = new Map<string, { resolve(value: unknown): void; reject(error: Error): void }>();
  const call =
    <T>(name: string) =>
    () =>
      new Promise<T>((resolve, reject) => {
        calls.set(name, { resolve: (value) => resolve(asJson(value)), reject });
      });
  const bridge: UpdateBridge = {
    getUpdateState: call("state"),
    checkForUpdate: call("check"),
    downloadUpdate: call("download"),
    cancelUpdateDownload: call("cancel"),
    installUpdate: call("install"),
    onUpdateState: (each) => {
      listener = each;
      return () => {};
    },
  };
  return {
    bridge,
    calls,
    send: (state: object) => listener(asJson(state)),
    async settle(name: string, value?: unknown) {
      if (value instanceof Error) calls.get(name)?.reject(value);
      else calls.get(name)?.resolve(value);
      await new Promise((resolve) => setTimeout(resolve));
    },
  };
}

test("what the host tells meanwhile is newer than its answer", async () => {
  const host = testHost();
  const store = createUpdateStore(host.bridge);
  store.start();
  host.send({ status: "available", version: "2.1.0" });
  await host.settle("state", { status: "idle" });
  expect(store.getSnapshot().update).toMatchObject({ status: "available", version: "2.1.0" });
});

test("one operation runs at a time, and only a download can be cancelled", async () => {
  const host = testHost();
  const store = createUpdateStore(host.bridge);
  void store.checkForUpdate();
  void store.installUpdate();
  void store.cancelUpdateDownload();
  expect([...host.calls.keys()]).toEqual(["check"]);
  await host.settle("check");
  await host.settle("state", { status: "idle" });
  expect(store.getSnapshot()).toMatchObject({ pending: undefined, checkedAt: expect.any(Number) });
  void store.downloadUpdate();
  void store.cancelUpdateDownload();
  expect(store.getSnapshot().pending).toBe("cancel");
  await host.settle("download", new Error("aborted"));
  expect(store.getSnapshot().pending).toBe("cancel");
});

test("a failure offers the same operation again, with the host's reason if it gave one", async () => {
  const host = testHost();
  const store = createUpdateStore(host.bridge);
  store.start();
  const download = store.downloadUpdate();
  host.send({ status: "error", message: "late", code: "UPDATER_DOWNLOAD_TIMEOUT" });
  await host.settle("download", new Error("failed"));
  await download;
  expect(updateControlModel(store.getSnapshot())).toEqual({ kind: "retry", operation: "download" });
  expect(updateErrorHint(store.getSnapshot())).toBe("ws.update.downloadTimeout");
});

test("without a host that updates there is nothing to show", async () => {
  const store = createUpdateStore(undefined);
  await store.checkForUpdate();
  expect(updateControlModel(store.getSnapshot())).toEqual({ kind: "hidden" });
});
