import { expect, test } from "vitest";
import { buildHashRoute, parseHashRoute, readHashWorkspaceDirectory, routeViewOf } from "./route";

const DIR = encodeURIComponent("/src/my app");

test.each([
  ["#/home", { home: true }, "home"],
  ["#/home/x", {}, undefined],
  [`#/d/${DIR}`, { home: true, dir: "/src/my app" }, "home"],
  [`#/p/${DIR}`, { dir: "/src/my app" }, "brief"],
  [`#/p/${DIR}/t/ses_1/more`, { dir: "/src/my app", session: "ses_1" }, "work"],
  ["#/p/%zz/t/ses_1", { session: "ses_1" }, undefined],
  ["#/d/", { home: true }, "home"],
  ["", {}, undefined],
])("route %j", (hash, route, view) => {
  expect(parseHashRoute(hash)).toEqual(route);
  expect(routeViewOf(hash)).toBe(view);
});

test("built routes parse back", () => {
  expect(buildHashRoute("home")).toBe("#/home");
  expect(buildHashRoute("brief", "/a", "ses_1")).toBe("#/p/%2Fa");
  expect(parseHashRoute(buildHashRoute("work", "/a/项目", "ses_1"))).toEqual({ dir: "/a/项目", session: "ses_1" });
});

test("only an absolute directory becomes the workspace", () => {
  expect(readHashWorkspaceDirectory("#/d/%2Fa")).toBe("/a");
  expect(readHashWorkspaceDirectory("#/p/a")).toBeUndefined();
});
