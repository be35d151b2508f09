import { describe, expect, test } from "vitest";
import { testPage } from "../../../test/page";
import { loadSettings } from "../../state/settings";
import {
  composerPrefsKey,
  readComposerPrefs,
  readCustomAgentPref,
  readGoalDraftFlag,
  resetToBuildIntent,
  seedGlobalDefaultModel,
  withBuildIntent,
  withSpecIntent,
  writeComposerPrefs,
  writeGoalDraftFlag,
} from "./preferences";

const KEY = composerPrefsKey("ses_1");

describe("a conversation's choices", () => {
  test("an effort level never goes with another record's model", () => {
    testPage({ storage: { [KEY]: { variant: "high" }, "ostrel.prefs.global": { model: "p/g", variant: "low" } } });
    expect(readComposerPrefs("ses_1")).toEqual({ model: "p/g", variant: "low", executionIntent: "build" });
  });

  test("the model chosen last is the one of new conversations", () => {
    testPage();
    writeComposerPrefs("ses_1", { model: " p/m ", variant: "high", executionIntent: "plan", planAutoApproval: true });
    expect(readComposerPrefs("")).toEqual({ model: "p/m", variant: "high", executionIntent: "build" });
    expect(loadSettings()).toMatchObject({ composerModel: "p/m", composerVariant: "high" });
    seedGlobalDefaultModel("ses_2", { model: "p/other" });
    expect(readComposerPrefs("").model).toBe("p/m");
    expect(readComposerPrefs("ses_1")).toMatchObject({ executionIntent: "plan", planAutoApproval: true });
  });

  test("a custom agent stays until another intent or an empty one takes its place", () => {
    const page = testPage({ storage: { [KEY]: { agent: "reviewer", workflowPermission: "root", extra: 1 } } });
    expect(readComposerPrefs("ses_1")).toEqual({ executionIntent: "build", agent: "reviewer" });
    writeComposerPrefs("ses_1", { executionIntent: "build" });
    expect(readCustomAgentPref("ses_1")).toBe("reviewer");
    writeComposerPrefs("ses_1", withSpecIntent(readComposerPrefs("ses_1")));
    expect(readComposerPrefs("ses_1")).toEqual({ executionIntent: "spec" });
    writeComposerPrefs("ses_1", withBuildIntent(readComposerPrefs("ses_1")));
    expect(JSON.parse(page.storage.getItem(KEY) ?? "")).toEqual({});
    writeComposerPrefs("ses_1", resetToBuildIntent({ executionIntent: "plan" }, "auto").prefs);
    expect(readComposerPrefs("ses_1")).toEqual({ executionIntent: "build", workflowPermission: "auto" });
  });

  test("a stored agent may name an intent, and bad records read as none", () => {
    testPage({ storage: { [KEY]: { agent: "plan" }, "ostrel.prefs.ses_2": "[1]", "ostrel.prefs.ses_3": "{" } });
    expect(readComposerPrefs("ses_1")).toEqual({ executionIntent: "plan" });
    for (const id of ["ses_2", "ses_3"]) expect(readComposerPrefs(id)).toEqual({ executionIntent: "build" });
  });

  test("goal mode is announced even when it can't be stored", () => {
    const page = testPage();
    writeGoalDraftFlag("/w", "", true);
    expect(readGoalDraftFlag("/w", "")).toBe(true);
    page.storage.refuseWrites();
    writeGoalDraftFlag("/w", "ses_1", true);
    expect(page.events.at(-1)?.detail).toEqual({ directory: "/w", sessionID: "ses_1", enabled: true });
  });
});
