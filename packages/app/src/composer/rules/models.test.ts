import type { PromptRequest, ProviderInventory } from "@ostrel/protocol/engine";
import { describe, expect, test } from "vitest";
import { testPage } from "../../../test/page";
import { DEFAULT_SETTINGS } from "../../state/settings";
import {
  assertParentModelUnchanged,
  checkDelegationSupport,
  DelegationCheckError,
  delegationAgentNames,
  describeDelegation,
  formatModelRef,
  modelCapabilityStatus,
  modelInUse,
  parseModelRef,
  reconcileRequestModel,
  resolveAvailableModel,
  validVariantOf,
} from "./models";

const text = (output: boolean) => ({ capabilities: { output: { text: output } } });
const INVENTORY: ProviderInventory = {
  connected: ["a", "b"],
  default: { a: "a1", b: "b1", c: "c1" },
  all: [
    { id: "a", models: { k1: { id: "a1", variants: { high: {} } }, draw: { id: "draw", ...text(false) } } },
    { id: "b", models: { b1: { id: "b1" }, b2: { id: "b2/large" } } },
    { id: "c", models: { c1: { id: "c1" } } },
  ],
};
const COMPANY: ProviderInventory = {
  ...INVENTORY,
  all: INVENTORY.all.map((provider) =>
    provider.id === "b" ? { ...provider, options: { enterprise: true } } : provider,
  ),
};

test.each([
  ["p/m", { providerID: "p", modelID: "m" }],
  [" p / m/x ", { providerID: "p", modelID: "m/x" }],
  ["/m", undefined],
  ["p/", undefined],
  ["p/ ", undefined],
  ["p", undefined],
])("%j is the model %o", (reference, expected) => {
  expect(parseModelRef(reference)).toEqual(expected);
});

describe("a remembered model", () => {
  const SMALLER: ProviderInventory = { ...INVENTORY, default: {}, connected: ["b"] };
  test.each([
    ["that is there stays", "b/b2/large", INVENTORY, "b/b2/large"],
    ["is found by its id, not its key", "a/k1", INVENTORY, "a/a1"],
    ["of a provider that is signed out gives way to the first default", "c/c1", INVENTORY, "a/a1"],
    ["that was withdrawn gives way to its own provider's default", "b/gone", INVENTORY, "b/b1"],
    ["that writes no text is never taken", "a/draw", INVENTORY, "a/a1"],
    ["gives way to a company's provider", "a/a1", COMPANY, "b/b1"],
    ["may have no successor", "a/a1", SMALLER, undefined],
  ] as const)("%s", (_, reference, inventory, expected) => {
    expect(resolveAvailableModel(reference, inventory)).toBe(expected);
  });

  test("takes its effort level along only while it is the same", () => {
    expect(validVariantOf("a/a1", "high", INVENTORY)).toBe("high");
    expect(validVariantOf("a/a1", "low", INVENTORY)).toBeUndefined();
    const request = (modelID: string, variant: string): PromptRequest => ({
      parts: [],
      model: { providerID: "a", modelID },
      variant,
    });
    const kept = request("a1", "high");
    expect(reconcileRequestModel(kept, INVENTORY)).toBe(kept);
    expect(reconcileRequestModel(request("a1", "low"), INVENTORY)).toEqual({ parts: [], model: kept.model });
    expect(reconcileRequestModel(request("gone", "high"), INVENTORY)).toEqual({ parts: [], model: kept.model });
    expect(reconcileRequestModel(kept, { ...INVENTORY, connected: [] })).toBeUndefined();
  });
});

describe("subagents that were set up for one model", () => {
  const request: PromptRequest = {
    parts: [],
    model: { providerID: "a", modelID: "a1" },
    delegationPreferences: { version: 1, task: { defaults: { reasoning: { mode: "fixed", variant: "high" } } } },
  };

  const SIGNED_OUT: ProviderInventory = { ...INVENTORY, connected: [] };
  test.each([
    ["a/a1", "high", INVENTORY, "a/a1 high", "a/a1 high"],
    ["a/a1", "low", INVENTORY, "a/a1", "a/a1"],
    ["a/a1", "high", COMPANY, "b/b1", "a/a1 high"],
    ["c/c1", "high", INVENTORY, "a/a1", "c/c1"],
    ["c/c1", "high", undefined, "c/c1 high", "c/c1 high"],
    [undefined, undefined, INVENTORY, "a/a1", "a/a1"],
    ["a/a1", "high", SIGNED_OUT, "a/a1", "a/a1"],
  ] as const)("%s with effort %s gives way only without them", (model, variant, inventory, without, bound) => {
    const used = () => {
      const choice = modelInUse({ model, variant }, inventory);
      return [choice.model && formatModelRef(choice.model), choice.variant].filter(Boolean).join(" ");
    };
    testPage();
    expect(used()).toBe(without);
    const { delegationPreferences } = request;
    testPage({ storage: { "ostrel.settings": { ...DEFAULT_SETTINGS, delegationPreferences } } });
    expect(used()).toBe(bound);
  });

  test("keep a prompt from going to another one", () => {
    expect(() => assertParentModelUnchanged(request, request)).not.toThrow();
    for (const other of [undefined, { ...request, variant: "high" }, { model: { providerID: "b", modelID: "a1" } }]) {
      expect(() => assertParentModelUnchanged(request, other)).toThrow(DelegationCheckError);
    }
  });

  test("need an engine that knows them", async () => {
    const client = (answer: Promise<boolean>) => ({ delegationPreferencesSupported: () => answer });
    await expect(checkDelegationSupport(client(Promise.resolve(true)), request)).resolves.toBeUndefined();
    await expect(checkDelegationSupport(client(Promise.resolve(false)), request)).rejects.toThrow(DelegationCheckError);
    await expect(checkDelegationSupport(client(Promise.reject(new Error("x"))), request)).rejects.toThrow(
      DelegationCheckError,
    );
    await checkDelegationSupport(client(Promise.resolve(false)), {});
  });

  test("have safe names, and say when nothing was recorded", () => {
    const agent = (name: string, mode: "subagent" | "primary" = "subagent", hidden = false) => ({ name, mode, hidden });
    const names = delegationAgentNames([
      agent("docs"),
      agent("explore"),
      agent("x", "primary"),
      agent("y", "subagent", true),
      agent(" z"),
      agent("__proto__"),
    ]);
    expect(names).toEqual(["general", "explore", "code-reviewer", "memory_recall", "docs"]);
    expect(describeDelegation({ version: 2 })).toBeTruthy();
  });
});

test("a model's abilities count as known only when all of them are reported", () => {
  const able = (capabilities: object) => ({
    ...INVENTORY,
    all: [{ id: "a", models: { m: { id: "m", capabilities, variants: { low: {} } } } }],
  });
  const model = { providerID: "a", modelID: "m" };
  const all = { input: { text: true }, output: { text: true }, toolcall: true };
  expect(modelCapabilityStatus(able(all), model)).toEqual({ status: "available", variants: ["low"] });
  expect(modelCapabilityStatus(able({ ...all, toolcall: false }), model).status).toBe("incapable");
  expect(modelCapabilityStatus(able({ input: { text: true } }), model).status).toBe("pending");
  expect(modelCapabilityStatus(able(all), { providerID: "c", modelID: "m" }).status).toBe("unavailable");
  expect(modelCapabilityStatus(undefined, model).status).toBe("pending");
});
