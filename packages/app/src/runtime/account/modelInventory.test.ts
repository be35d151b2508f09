import type { ProviderInfo, ProviderInventory } from "@ostrel/protocol/engine";
import { describe, expect, test } from "vitest";
import { DIRECTORY, testRuntime } from "../../../test/runtime";
import { getAuthSnapshot, readAuthStatus, refreshAuthStatus } from "./authStatus";
import { getModelInventoryCoordinator } from "./modelInventory";
import { listModelOptions } from "./modelOptions";

const inventory = (...all: ProviderInfo[]): ProviderInventory => ({
  connected: all.map((provider) => provider.id),
  default: {},
  all,
});
const provider = (id: string, models: ProviderInfo["models"], fields: Partial<ProviderInfo> = {}): ProviderInfo => ({
  id,
  models,
  ...fields,
});

describe("the models to choose from", () => {
  const text = { id: "m", name: "Model" };
  const mute = { id: "mute", capabilities: { output: { text: false } } };
  test.each<[string, ProviderInventory | undefined, string[]]>([
    ["nothing is loaded", undefined, []],
    [
      "a company's provider rules out the others",
      inventory(provider("a", { m: text }), provider("b", { m: text }, { options: { enterprise: true } })),
      ["b/m"],
    ],
    ["models without text are left out", inventory(provider("a", { m: text, mute })), ["a/m"]],
    ["one id counts once", inventory(provider("a", { m: text, again: text })), ["a/m"]],
    ["one that isn't connected doesn't count", { ...inventory(provider("a", { m: text })), connected: [] }, []],
  ])("%s", (_name, given, ids) => expect(listModelOptions(given).map((option) => option.id)).toEqual(ids));

  test("names that are alike get their ids, and the texts follow the tier", () => {
    const same = { name: "Cloud" };
    const options = listModelOptions(inventory(provider("a", { m: text }, same), provider("b", { m: text }, same)));
    expect(options.map((option) => option.accessibleName)).toEqual(["Cloud · Model (a/m)", "Cloud · Model (b/m)"]);
    expect(options[0]?.label).toBe("Model · 消耗：未知");
  });
});

describe("the sign-in status", () => {
  test("a forced request makes the engine's earlier answer count for nothing", async () => {
    const { runtime, page } = testRuntime([
      { get: "/auth/status", reply: { status: "expired" }, delayMs: 100, times: 1 },
      { get: "/auth/status", reply: { status: "ready", user: { name: "Ada", secret: "x", id: 7 } }, delayMs: 100 },
    ]);
    const all = [{}, {}, { force: true }].map((options) =>
      refreshAuthStatus(runtime.api, DIRECTORY, options, page.clock),
    );
    await page.clock.advance(100);
    expect(getAuthSnapshot(DIRECTORY)).toBeNull();
    await page.clock.advance(100);
    await Promise.all(all);
    expect(page.engine.requests.filter((request) => request.path === "/auth/status")).toHaveLength(2);
    expect(getAuthSnapshot(DIRECTORY)).toEqual({ status: "ready", user: { name: "Ada" } });
  });

  test("after a failure the user stays known, and only `readAuthStatus` rejects", async () => {
    const { runtime, page } = testRuntime([
      { get: "/auth/status", reply: { status: "ready", user: { name: "Ada" } }, times: 1 },
      { get: "/auth/status", delayMs: 1_000_000 },
    ]);
    await refreshAuthStatus(runtime.api, DIRECTORY, {}, page.clock);
    const read = expect(readAuthStatus(runtime.api, DIRECTORY, {}, page.clock)).rejects.toThrow(
      "Auth status request timed out",
    );
    await page.clock.advance(30_000);
    await read;
    expect(getAuthSnapshot(DIRECTORY)).toEqual({ status: "network_error", user: { name: "Ada" } });
  });
});

describe("while the account changes", () => {
  test("no models count, and afterwards every workspace loads them again, even if another one fails", async () => {
    const { runtime, page } = testRuntime([
      { post: "/session/*/command", delayMs: 500 },
      { get: "/session?directory=%2Fbroken", status: 400 },
    ]);
    const { api, actions } = runtime;
    const directories = [DIRECTORY, "/a", "/b"];
    const loads = directories.map(async (directory) => {
      await actions.hydrateInstance(directory);
      await api.getProviders(directory);
    });
    await page.clock.advance(100);
    await Promise.all(loads);
    getModelInventoryCoordinator(runtime)
      .refreshProviders("/broken")
      .catch(() => {});
    const epoch = getModelInventoryCoordinator(runtime).intentEpoch();

    const command = api.sessionCommand(DIRECTORY, "ses_1", { command: " LOGOUT ", arguments: "" });
    const late = api.getProviders("/a");
    await page.clock.advance(100);
    const usable = () =>
      directories.map((directory) => runtime.store.get().instances[directory]?.providers !== undefined);
    expect(usable()).toEqual([false, false, false]);
    expect(getModelInventoryCoordinator(runtime).intentEpoch()).toBe(epoch + 1);
    await page.clock.advance(1000);
    await command;
    await late;
    expect(usable()).toEqual([true, true, true]);
  });

  test("a sign-in holds only for the models that were loaded after it", async () => {
    const { runtime, page } = testRuntime();
    await page.clock.advance(0);
    runtime.actions.ensureInstance(DIRECTORY);
    const coordinator = getModelInventoryCoordinator(runtime);
    const first = coordinator.beginLogin(DIRECTORY);
    expect(coordinator.commitLogin(DIRECTORY, first)).toBe(false);
    const load = coordinator.refreshProviders(DIRECTORY);
    await page.clock.advance(0);
    await load;
    expect(coordinator.commitLogin(DIRECTORY, first)).toBe(true);
    coordinator.beginMutation();
    expect(coordinator.commitLogin(DIRECTORY, first)).toBe(false);
  });
});
