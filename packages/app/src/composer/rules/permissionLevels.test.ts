import type { AutoModeState, SessionInfo } from "@ostrel/protocol/engine";
import { describe, expect, test } from "vitest";
import { createEngineInstance, createEngineState } from "../../runtime/store/engineStore";
import { createObservableState } from "../../runtime/store/observableState";
import { ApiResponseError } from "../../util/engineHttp";
import { applyPermissionLevel, refreshTrustState, type TrustRuntime } from "./permissionLevels";
import { reconcilePermissionLevel } from "./permissionSync";
import { TrustModeLineageError, TrustModeResponseError, TrustModeUnsupportedError } from "./trustErrors";

const session = (id: string, parentID?: string): SessionInfo => ({
  id,
  slug: id,
  projectID: "p",
  directory: "/w",
  title: id,
  version: "1",
  time: { created: 1, updated: 1 },
  ...(parentID && { parentID }),
});

/** An engine with one root and its child; `log` is what it was told. */
function createEngine(initial: AutoModeState) {
  const engine = {
    state: initial,
    log: [] as string[],
    autoReply: undefined as unknown,
    trustError: undefined as unknown,
  };
  const store = createObservableState(createEngineState());
  const instance = createEngineInstance();
  instance.sessions.push(session("root"), session("child", "root"), session("lost", "gone"));
  instance.autoModes["root"] = initial;
  store.update(({ instances }) => {
    instances["/w"] = instance;
  });
  const keep = () => {
    instance.autoModes["root"] = engine.state;
    return engine.state;
  };
  const runtime: TrustRuntime = {
    store,
    actions: {
      setAutoMode: async (_: string, id: string, active: boolean) => {
        engine.log.push(`${id} auto ${active}`);
        engine.state = { ...engine.state, active };
      },
      refreshAutoMode: async () => {
        engine.log.push("read");
        return keep();
      },
      setTrustMode: async (_: string, id: string, trust: boolean) => {
        engine.log.push(`${id} trust ${trust}`);
        if (engine.trustError) throw engine.trustError;
        engine.state = { ...engine.state, trust, trustOptIn: true };
        return keep();
      },
    },
    api: {
      getAutoMode: async () => engine.autoReply ?? engine.state,
    },
  };
  return Object.assign(engine, { runtime });
}

const TRUSTED = { active: true, optIn: true, trust: true, trustOptIn: true };
const MANUAL = { active: false, optIn: true, trust: false };

describe("a level", () => {
  test.each([
    ["auto", TRUSTED, ["root trust false"]],
    ["auto", { ...TRUSTED, active: false }, ["root trust false", "root auto true"]],
    ["manual", TRUSTED, ["root trust false", "root auto false"]],
    ["manual", MANUAL, ["root auto false"]],
    ["trust", MANUAL, ["root trust true"]],
    ["trust", TRUSTED, []],
  ] as const)("%s from %o takes %o", async (level, state, steps) => {
    const { runtime, log } = createEngine(state);
    await applyPermissionLevel(runtime, "/w", "child", level);
    expect(log).toEqual(steps);
  });

  test("that isn't confirmed doesn't bring trust mode back", async () => {
    const engine = createEngine({ ...TRUSTED, active: false });
    engine.autoReply = { active: false };
    await expect(applyPermissionLevel(engine.runtime, "/w", "root", "auto")).rejects.toThrow("未被 Engine 确认");
    expect(engine.log).toEqual(["root trust false", "root auto true"]);
  });

  test("is written one after another, and once for equal wishes", async () => {
    const { runtime, log } = createEngine(MANUAL);
    await Promise.all([
      applyPermissionLevel(runtime, "/w", "root", "auto"),
      applyPermissionLevel(runtime, "/w", "root", "auto"),
      applyPermissionLevel(runtime, "/w", "root", "manual"),
    ]);
    expect(log).toEqual(["root auto true", "root auto false"]);
  });

  test("of a session without a known root is refused, unless it was just made", async () => {
    const { runtime, log } = createEngine(MANUAL);
    await expect(applyPermissionLevel(runtime, "/w", "lost", "auto")).rejects.toThrow(TrustModeLineageError);
    await applyPermissionLevel(runtime, "/w", "new", "auto", { createdRoot: true });
    expect(log).toEqual(["new auto true"]);
  });

  test("that nobody wants any more writes nothing", async () => {
    const { runtime, log } = createEngine(TRUSTED);
    const result = applyPermissionLevel(runtime, "/w", "root", "manual", { isCurrent: () => false });
    await expect(result).rejects.toThrow("superseded");
    expect(log).toEqual([]);
  });

  test.each([
    [new ApiResponseError(405), TrustModeUnsupportedError],
    [new ApiResponseError(404, "not here"), TrustModeUnsupportedError],
    [new ApiResponseError(404, "Session was not found"), TrustModeResponseError],
    [new ApiResponseError(500), TrustModeResponseError],
  ])("tells whether the engine can't or won't: %o", async (error, type) => {
    const engine = createEngine(MANUAL);
    engine.trustError = error;
    await expect(applyPermissionLevel(engine.runtime, "/w", "root", "trust")).rejects.toThrow(type);
  });

  test("is read once for all who ask", async () => {
    const { runtime, log } = createEngine(TRUSTED);
    const [one, other] = await Promise.all([
      refreshTrustState(runtime, "/w", "root"),
      refreshTrustState(runtime, "/w", "child"),
    ]);
    expect([one, other]).toEqual([other, one]);
    expect(log).toEqual(["read"]);
  });
});

test("a change that worked although its answer failed counts", async () => {
  const state = (active: boolean) => ({
    rootID: "r",
    active: false,
    trustKnown: true,
    optIn: true,
    autoActive: active,
  });
  const answers = [state(false), state(true)];
  const run = (isCurrent: () => boolean) =>
    reconcilePermissionLevel({
      desired: "auto",
      read: async () => answers.shift() ?? state(false),
      apply: () => Promise.reject(new Error("timeout")),
      isCurrent,
    });
  expect(await run(() => true)).toEqual({ kind: "ready", level: "auto" });
  expect(await run(() => true)).toMatchObject({ kind: "failed", phase: "permission-write" });
  expect(await run(() => false)).toEqual({ kind: "stale" });
});
