import type { LoginMaterialRequest, LoginMaterialState } from "@ostrel/protocol/bridge";
import { expect, test } from "vitest";
import { settle } from "../../../test/clock";
import { createLoginMaterialBridge } from "./loginMaterial";

const OFF: LoginMaterialState = {
  version: 1,
  documentEpoch: "7",
  generation: 0,
  active: false,
  revision: 0,
  material: "opaque",
  reason: "inactive",
  dark: false,
  highContrast: false,
  reducedTransparency: false,
};
const ON = { active: true, material: "vibrancy", reason: "native" } as const;

function testMaterial(getState: () => Promise<LoginMaterialState> = async () => OFF) {
  const marks = new Map<string, string>();
  const requests: LoginMaterialRequest[] = [];
  let onChange = (_state: LoginMaterialState) => {};
  const element = {
    setAttribute: (name: string, value: string) => void marks.set(name, value),
    removeAttribute: (name: string) => void marks.delete(name),
    toggleAttribute: (name: string, force?: boolean) => {
      if (force) marks.set(name, "");
      else marks.delete(name);
      return force === true;
    },
  };
  const bridge = createLoginMaterialBridge(element, {
    getLoginMaterial: getState,
    async setLoginMaterial(request) {
      requests.push(request);
      return { ...OFF, ...request, revision: requests.length, ...(request.active && ON) };
    },
    onLoginMaterialChanged(callback) {
      onChange = callback;
      return () => {};
    },
  });
  return { bridge, marks, requests, change: (state: Partial<LoginMaterialState>) => onChange({ ...OFF, ...state }) };
}

test("several holders ask once; the last one to go lets the material go", async () => {
  const { bridge, marks, requests } = testMaterial();
  const first = bridge.acquire();
  expect(marks.get("data-login-material")).toBe("opaque");
  const second = bridge.acquire();
  await settle();
  expect(marks.get("data-login-material")).toBe("vibrancy");
  first();
  const third = bridge.acquire();
  second();
  await settle();
  expect(requests).toHaveLength(1);
  third();
  await settle();
  expect([...marks]).toEqual([]);
  bridge.acquire();
  await settle();
  expect(requests.map(({ active, generation }) => [active, generation])).toEqual([
    [true, 1],
    [false, 2],
    [true, 3],
  ]);
});

test("older events and those of another document are ignored; high contrast makes the window opaque", async () => {
  const { bridge, marks, change } = testMaterial();
  bridge.acquire();
  await settle();
  change({ ...ON, generation: 1, revision: 0, material: "acrylic" });
  change({ ...ON, generation: 1, revision: 5, material: "acrylic", documentEpoch: "8" });
  expect(marks.get("data-login-material")).toBe("vibrancy");
  change({ generation: 1, revision: 5, active: true, reason: "high-contrast", highContrast: true });
  expect([...marks]).toEqual([
    ["data-login-material", "opaque"],
    ["data-login-material-solid", ""],
  ]);
});

test("a host that answers nonsense leaves the window opaque", async () => {
  const { bridge, marks, requests } = testMaterial(async () => ({ ...OFF, revision: -1 }));
  bridge.acquire();
  await settle();
  expect(marks.get("data-login-material")).toBe("opaque");
  expect(requests).toEqual([]);
});
