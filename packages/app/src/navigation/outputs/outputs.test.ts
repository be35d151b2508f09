import type { BrowserUseActivity } from "@ostrel/protocol/bridge";
import { expect, test } from "vitest";
import { speakEnglish } from "../../../test/language";
import type { OfficePreviewCheck } from "../../thread/models/officeChecks";
import { type BrowserActivityItem, formatByteSize, mergeBrowserActivity, pageLabelForUrl } from "./browserActivity";
import { countIssues, pickOfficePreviews } from "./checks";

const activity = (
  action: BrowserActivityItem["action"],
  fields: Partial<BrowserUseActivity> & { url?: string } = {},
) => {
  const { url, ...rest } = fields;
  return { request: { browserID: "b", action, ...(url && { url }) }, phase: "finish", ...rest } as const;
};

test("a page that opens and has opened is one row, newest first, eight at most", () => {
  speakEnglish();
  const url = "https://tides.example.org/tables";
  let items = mergeBrowserActivity([], activity("navigate", { url, phase: "start" }));
  expect(items).toMatchObject([{ label: "tables", phase: "start" }]);
  items = mergeBrowserActivity(items, activity("navigate", { url, result: { title: "Tide tables" } }));
  expect(items).toMatchObject([{ label: "Tide tables", phase: "finish" }]);
  // A click that worked gets no row.
  expect(mergeBrowserActivity(items, activity("click"))).toBe(items);
  items = mergeBrowserActivity(items, activity("click", { phase: "error", error: { message: " No such element " } }));
  expect(items[0]).toMatchObject({ label: "Page click failed", detail: "No such element" });
  for (let page = 0; page < 9; page += 1) {
    items = mergeBrowserActivity(items, activity("navigate", { url: `https://a.org/${page}` }));
  }
  expect(items.map(({ label }) => label)).toEqual(["8", "7", "6", "5", "4", "3", "2", "1"]);
});

test("pages are named by their file, else by their host", () => {
  expect(pageLabelForUrl("https://a.org/docs/index.html")).toBe("a.org");
  expect(pageLabelForUrl("file:///work/tide%20table.html")).toBe("tide table.html");
  expect(pageLabelForUrl("no address")).toBe("no address");
  expect([formatByteSize(900), formatByteSize(2048), formatByteSize(1_600_000)]).toEqual(["900 B", "2 KB", "1.5 MB"]);
});

test("a preview goes when its document was exported, and a later one replaces it", () => {
  const preview = (key: string, relativeSpecPath: string): OfficePreviewCheck => ({
    kind: "preview",
    key,
    partID: key,
    format: "document",
    revision: "1",
    previewURL: `http://localhost/${key}`,
    relativeSpecPath,
  });
  const previews = [preview("1", "a.json"), preview("2", "b.json"), preview("3", "./a.json")];
  expect(pickOfficePreviews(previews, []).map(({ key }) => key)).toEqual(["2", "3"]);
  const exported = { path: "a.docx", source: "session", format: "document", relativeSpecPath: "a.json" } as const;
  expect(pickOfficePreviews(previews, [exported]).map(({ key }) => key)).toEqual(["2"]);
});

test("a failed check counts its blockers, a doubtful one its warnings, each at least once", () => {
  const evidence = { stage: "validation", errors: 0, warnings: 0, blockers: 0 } as const;
  expect(
    countIssues([
      { ...evidence, status: "failed", errors: 5, blockers: 2 },
      { ...evidence, status: "failed" },
      { ...evidence, status: "warning", warnings: 3 },
    ]),
  ).toBe(6);
});
