import { expect, test } from "vitest";
import { findParentWorkspaces } from "./nesting";

const parents = (...directories: string[]) => Object.fromEntries(findParentWorkspaces(directories));

test("a project belongs to the nearest one that it lies in", () => {
  expect(parents("/work/app", "/work", "/work/app/ui", "/workshop")).toEqual({
    "/work/app": "/work",
    "/work/app/ui": "/work/app",
  });
});

test("drive paths are compared without letter case, and never with other paths", () => {
  expect(parents("C:\\Code", "c:/code/site", "/code", "C:\\CODE")).toEqual({ "c:/code/site": "C:\\CODE" });
  expect(parents("\\\\host\\share\\Team", "//HOST/share/team/site")).toEqual({
    "//HOST/share/team/site": "\\\\host\\share\\Team",
  });
});

test("roots have no children, and paths that lead elsewhere take no part", () => {
  expect(parents("/", "/work", "C:\\", "C:\\Code", "\\\\host\\share", "\\\\host\\share\\a")).toEqual({});
  expect(parents("/work", "/work/../app", "C:work", "\\\\?\\C:\\work\\a", "C:\\work")).toEqual({});
});
