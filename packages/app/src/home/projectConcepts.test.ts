import { expect, test } from "vitest";
import { testPage } from "../../test/page";
import { fetchProjectMemory } from "../knowledge/memory/projectMemory";
import { collectConcepts } from "./projectConcepts";

test("projects that know the same are brought together, each with its own words", () => {
  const carrier = (key: string, confidence: number, content: string) => ({ key, confidence, content });
  const concepts = collectConcepts(
    new Map([
      ["/w/tide", [carrier("convention:tests", 0.4, "Vitest"), carrier("convention:tests", 0.2, "Later")]],
      ["/w/harbor", [carrier("convention:tests", 0.9, "Playwright"), carrier(":odd", 1, "")]],
    ]),
  );
  expect(concepts).toMatchObject([
    {
      label: "tests",
      confidence: 0.9,
      projectIds: ["/w/tide", "/w/harbor"],
      owners: [
        { label: "tide", confidence: 0.4, content: "Vitest" },
        { label: "harbor", confidence: 0.9, content: "Playwright" },
      ],
    },
    { label: ":odd" },
  ]);
});

test("one broken entry makes the whole memory invalid", async () => {
  const entry = {
    id: "1",
    key: "convention:tests",
    content: "Vitest",
    category: "convention",
    files: [],
    confidence: 0.4,
    source: { sessionID: "ses_1", timestamp: 1 },
  };
  const answer = (entries: readonly object[]) => {
    const { engine } = testPage({ engine: [{ get: "/project/memory", reply: { version: 1, updated: 1, entries } }] });
    return fetchProjectMemory(engine, "/w/tide");
  };
  await expect(answer([entry])).resolves.toMatchObject({ entries: [entry] });
  await expect(answer([entry, { ...entry, confidence: 1.2 }])).rejects.toThrow("Invalid project memory response");
});
