import { describe, expect, it } from "vitest";
import { settle } from "../../test/clock";
import { testPage } from "../../test/page";
import { testStorage } from "../../test/storage";
import { conversationFontSizePx, uiFontSizePx } from "../util/autoTheme";
import {
  DEFAULT_SETTINGS,
  SETTINGS_STORAGE_KEY as KEY,
  loadSettings,
  saveDelegationPreferences,
  saveSettings,
  settingsPatchChanges,
  updateSettings,
} from "./settings";

const core = { version: 1, theme: "dark", fontSize: "large", autoScroll: false, notifications: false } as const;
const binding = {
  endpoint: "https://knowledge.example",
  actorID: "me",
  projectId: `prj_${"0".repeat(36)}`,
  projectName: "Project",
  maintain: false,
};

function stored(storage: ReturnType<typeof testStorage>) {
  return JSON.parse(storage.content[KEY] ?? "null");
}

describe("stored settings", () => {
  it.each([
    ["nothing", undefined],
    ["no JSON", "{"],
    ["a list", "[]"],
    ["another version", { ...core, version: 2 }],
    ["an unknown theme", { ...core, theme: "blue" }],
    ["a theme only", { version: 1, theme: "dark" }],
    ["an unknown permission level", { ...core, composerPermissionLevel: "all" }],
  ])("read as the defaults when there is %s", (_, value) => {
    const storage = testStorage(value === undefined ? {} : { [KEY]: value });
    expect(loadSettings(storage)).toEqual(DEFAULT_SETTINGS);
    expect(loadSettings(storage)).not.toBe(DEFAULT_SETTINGS);
  });

  it("lose an invalid field, not the whole document", () => {
    const settings = loadSettings(
      testStorage({
        [KEY]: {
          ...core,
          showSidebarQuota: "true",
          galaxyStyle: "atom",
          preferredLightTheme: "dark",
          customFontSize: 25,
          conversationFontSize: "16",
          homeProjectView: "list",
          delegationPreferences: { version: 7 },
          knowledgeNexilTarget: { endpoint: "ftp://x", tokenEnv: "TOKEN" },
          workspaceKnowledge: { "/a": { ...binding, secret: 1 }, "/b": { ...binding, actorID: "" } },
          somethingNewer: [1],
        },
      }),
    );
    expect(settings).toEqual({
      ...core,
      composerPermissionLevel: "manual",
      showSidebarQuota: false,
      galaxyStyle: "custom",
      customFontSize: 20,
      homeProjectView: "graph",
      workspaceKnowledge: { "/a": binding },
      somethingNewer: [1],
    });
  });

  it("keep project groups that are sound", () => {
    const groups = [
      { id: "a", name: " Alpha " },
      { id: "b", name: "alpha" },
      { id: "constructor", name: "Beta" },
      { id: "c", name: "😀".repeat(40) },
      { id: "d", name: "x".repeat(41) },
    ];
    const assignments = { "/a": "a", "/b": "b", " ": "a" };
    const { projectGalaxy } = loadSettings(
      testStorage({ [KEY]: { ...core, projectGalaxy: { version: 1, groups, assignments } } }),
    );
    expect(projectGalaxy).toEqual({
      version: 1,
      groups: [{ id: "a", name: "Alpha" }, groups[3]],
      assignments: { "/a": "a" },
    });
  });
});

describe("saving", () => {
  it("keeps what the caller left out, and what another window changed meanwhile", () => {
    const storage = testStorage({ [KEY]: { ...core, customFontSize: 18, workspaceKnowledge: { "/a": binding } } });
    const mine = { ...core, theme: "cream" } as const;
    updateSettings(storage, { preferredDarkTheme: "mono", projectGalaxy: galaxyOf("Alpha") });
    expect(saveSettings(storage, mine)).toBe(true);
    expect(stored(storage)).toMatchObject({
      theme: "cream",
      preferredDarkTheme: "mono",
      customFontSize: 18,
      workspaceKnowledge: { "/a": binding },
      projectGalaxy: { groups: [{ name: "Alpha" }] },
    });
  });

  it("removes a size that is given without a value, but never the project groups", () => {
    const storage = testStorage({ [KEY]: { ...core, customFontSize: 18, projectGalaxy: galaxyOf("Alpha") } });
    saveSettings(storage, { ...core, customFontSize: undefined, projectGalaxy: undefined });
    expect(stored(storage).customFontSize).toBeUndefined();
    expect(stored(storage).projectGalaxy.groups).toHaveLength(1);
  });

  it("says so when it fails, and shows the change all the same", () => {
    const storage = testStorage({ [KEY]: core });
    storage.refuseWrites();
    expect(saveSettings(storage, { ...core, theme: "mono" })).toBe(false);
    expect(updateSettings(storage, { theme: "mono" }).theme).toBe("mono");
    expect(stored(storage).theme).toBe("dark");
  });

  it("changes nothing for a value that it doesn't know", () => {
    const storage = testStorage({ [KEY]: { ...core, customFontSize: 18 } });
    const patch: object = { theme: "blue" };
    expect(updateSettings(storage, patch)).toMatchObject({ theme: core.theme, customFontSize: 18 });
    expect(stored(storage)).toMatchObject({ theme: core.theme, customFontSize: 18 });
  });

  it("tells the other views once of all that is saved in one go, and of nothing that wasn't stored", async () => {
    const { storage, events } = testPage();
    updateSettings(storage, { theme: "mono" });
    updateSettings(storage, { autoScroll: false });
    await settle();
    storage.refuseWrites();
    updateSettings(storage, { theme: "dark" });
    await settle();
    expect(events.map(({ name }) => name)).toEqual(["ostrel:settings-changed"]);
  });

  it("tells whether delegation preferences were really kept", () => {
    const preferences = { version: 1, task: { defaults: { model: { mode: "parent" } } } } as const;
    const storage = testStorage({ [KEY]: core });
    const forgetful = { ...storage, setItem: () => {} };
    expect(saveDelegationPreferences(preferences, forgetful)).toBe(false);
    expect(saveDelegationPreferences(preferences, storage)).toBe(true);
    expect(loadSettings(storage).delegationPreferences).toEqual(preferences);
  });

  function galaxyOf(name: string) {
    return { version: 1, groups: [{ id: "a", name }], assignments: { "/a": "a" } } as const;
  }
});

it("holds the conversation's text size once something was changed", () => {
  const storage = testStorage({ [KEY]: { ...core, customFontSize: 18 } });
  expect(conversationFontSizePx(loadSettings(storage))).toBe(18);
  updateSettings(storage, { theme: "white" });
  updateSettings(storage, { customFontSize: 13 });
  const settings = loadSettings(storage);
  expect([uiFontSizePx(settings), conversationFontSizePx(settings)]).toEqual([13, 18]);
});

it.each([
  [{ customFontSize: 18.2 }, false],
  [{ customFontSize: 17 }, true],
  [{ homeProjectView: "graph" }, false],
  [{ homeProjectView: "grid" }, true],
  [{ theme: "dark" }, false],
  [{ theme: "mono", autoScroll: false }, true],
] as const)("a patch %j changes something: %s", (patch, expected) => {
  expect(settingsPatchChanges({ ...core, customFontSize: 18 }, patch)).toBe(expected);
});
