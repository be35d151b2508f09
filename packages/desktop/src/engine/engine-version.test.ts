import { expect, it } from "vitest";
import { compareEngineVersions, evaluateAdoption } from "./engine-version";

it.each([
  ["3.3.22", "outdated"],
  ["3.3.22-beta.2", "outdated"],
  ["3.3.22-beta.3", "adopted"],
  ["3.3.22-RC.1", "adopted"],
  ["3.3.23", "adopted"],
  ["3.3.21-rc.9", "outdated"],
  [" 3.4.0 ", "adopted"],
  ["local", "unversioned"],
  ["v3.4.0", "unversioned"],
  ["3.4", "unversioned"],
  ["9999999999.0.0", "unversioned"],
  [undefined, "unversioned"],
])("an engine %s is %s", (version, expected) => {
  const verdict = evaluateAdoption({ healthy: true, version });
  expect(verdict.adopt ? "adopted" : verdict.reason).toBe(expected);
});

it("takes a release without prerelease for the oldest of its triple", () => {
  const order = ["3.3.21-rc.9", "3.3.22", "3.3.22-beta.1", "3.3.22-beta.2", "3.3.22-rc.1", "3.3.23"];
  expect([...order].reverse().sort((a, b) => compareEngineVersions(a, b) ?? 0)).toEqual(order);
  expect(compareEngineVersions("3.3.22", "3.3.22")).toBe(0);
});
