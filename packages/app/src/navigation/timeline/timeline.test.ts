import { expect, test } from "vitest";
import { speakEnglish } from "../../../test/language";
import { answerMessage, partsIn, textPart, userMessage } from "../../../test/records";
import type { TimelinePage } from "../../session/actions/capabilityClient";
import { buildLocalTimelineEntries, mergeTimelineEntries } from "./entries";
import { createTimelineLoader, type TimelineQuery, TimelineStalledError } from "./pageLoader";

const item = (id: string, created: number, preview = id) => ({ id, time: { created }, preview, attachments: 0 });
const page = (next: string | null, ...items: ReturnType<typeof item>[]): TimelinePage => ({
  items,
  hasMore: next !== null,
  nextCursor: next,
});

function testLoader(pages: readonly TimelinePage[], query = "") {
  const asked: (string | undefined)[] = [];
  const read = async ({ cursor }: TimelineQuery) => {
    asked.push(cursor);
    return pages[asked.length - 1] ?? page(null);
  };
  return { loader: createTimelineLoader(read, query), asked };
}
const idsOf = ({ loader }: ReturnType<typeof testLoader>) => loader.getSnapshot().items.map(({ id }) => id);

test("a load brings one page with entries, a search all of them", async () => {
  const pages = [page("c1"), page("c2", item("b", 2)), page(null, item("a", 1), item("c", 3))];
  const plain = testLoader(pages);
  await plain.loader.load();
  expect([idsOf(plain), plain.asked]).toEqual([["b"], [undefined, "c1"]]);
  await plain.loader.load();
  expect(idsOf(plain)).toEqual(["c", "b", "a"]);
  const search = testLoader(pages, "tide");
  await search.loader.load();
  expect(idsOf(search)).toEqual(["c", "b", "a"]);
});

test("an engine that names a page again has stalled; what was read stays", async () => {
  const test = testLoader([page("c1", item("b", 2)), page("c2", item("a", 1)), page("c1")]);
  for (const _ of "123") await test.loader.load();
  expect(test.loader.getSnapshot()).toMatchObject({ loading: false, error: expect.any(TimelineStalledError) });
  expect(idsOf(test)).toEqual(["b", "a"]);

  const unnamed = testLoader([{ items: [item("b", 2)], hasMore: true, nextCursor: null }]);
  await unnamed.loader.load();
  expect(unnamed.loader.getSnapshot().error).toBeInstanceOf(TimelineStalledError);
});

test("a stopped load is given up, and the next one goes on", async () => {
  const test = testLoader([page("c1", item("b", 2)), page(null, item("a", 1))]);
  const load = test.loader.load();
  test.loader.cancel();
  await load;
  expect(test.loader.getSnapshot()).toMatchObject({ stopped: true, loading: false, pages: 0 });
  await test.loader.load();
  expect(idsOf(test)).toEqual(["a"]);
});

test("the page's own words stand for what the engine lists, up to the point of a revert", () => {
  speakEnglish();
  const history = {
    messages: [userMessage("msg_1", 1), answerMessage("msg_a", 2), userMessage("msg_2", 3), userMessage("msg_3", 4)],
    parts: {
      ...partsIn("msg_1", textPart("Check\n  the tides")),
      ...partsIn("msg_2", {
        id: "f",
        sessionID: "ses_1",
        messageID: "msg_2",
        type: "file",
        mime: "text/csv",
        url: "file:///g.csv",
        filename: "g.csv",
      }),
    },
    revertMessageID: "msg_2",
    retractedMessageID: undefined,
  };
  const local = buildLocalTimelineEntries(history);
  expect(local.map(({ preview }) => preview)).toEqual(["g.csv", "Check the tides"]);
  const result = item("msg_r", 2, "<!-- orvane-background-task-reminder:tool_1 --> background task tool_1 (Count)");
  const merged = mergeTimelineEntries(
    [item("msg_3", 4), item("msg_2", 3), result, item("msg_1", 1, "cut"), item("msg_0", 0, "")],
    local,
    history,
  );
  expect(merged.map(({ preview }) => preview)).toEqual(["g.csv", "Check the tides", "Empty message"]);
});
