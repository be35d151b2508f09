import { expect, it } from "vitest";
import { testStorage } from "../../test/storage";
import { readActiveSession, readWorkspaceMode, storeActiveSession } from "./activeSession";

const ACTIVE = "ostrel.session.active.v1";
const BY_MODE = "ostrel.session.active-by-mode.v1";

it.each([
  ["doc", "doc"],
  ["work", "doc"],
  ["Doc", "code"],
  [undefined, "code"],
])("reads the stored mode %j as %s", (stored, expected) => {
  expect(readWorkspaceMode(testStorage(stored === undefined ? {} : { "ostrel.mode.v1": stored }))).toBe(expected);
});

it.each([
  [{ [ACTIVE]: { "/a": "one" }, [BY_MODE]: { "/a\0doc": "two" } }, "one"],
  [{ [ACTIVE]: { "/a": " " }, [BY_MODE]: { "/a\0doc": "two" } }, "two"],
  [{ [BY_MODE]: { "/a\0code": "", "/a\0doc": "two" } }, undefined],
  [{ [ACTIVE]: [1], [BY_MODE]: "{" }, undefined],
])("finds the session in %j", (content, expected) => {
  expect(readActiveSession("/a", "code", testStorage(content))).toBe(expected);
});

it("remembers one session for both modes, until there is none", () => {
  const storage = testStorage({ [ACTIVE]: { "/b": "other" } });
  storeActiveSession("/a", "code", "one", storage);
  expect([readActiveSession("/a", "doc", storage), readActiveSession("/b", "code", storage)]).toEqual(["one", "other"]);
  storeActiveSession("/a", "doc", "", storage);
  expect(storage.content).toEqual({ [ACTIVE]: '{"/b":"other"}', [BY_MODE]: "{}" });
});
