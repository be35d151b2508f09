import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { answerMessage, partsIn, textPart, toolPart, userMessage } from "../../../test/records";
import { ConversationFindBar } from "./ConversationFindBar";
import { keepFindHighlights } from "./findHighlights";
import { conversationFindRows } from "./findRows";
import type { FindMessage } from "./findText";

let host: HTMLElement;
let root: Root;

const find = (id: string) => host.querySelector<HTMLElement>(`[data-testid="${id}"]`);
const marks = () =>
  [...host.querySelectorAll<HTMLElement>('[data-testid="conversation-find-highlight"]')].map((mark) =>
    mark.classList.contains("current") ? `[${mark.textContent}]` : mark.textContent,
  );
const count = () => find("conversation-find-count")?.textContent;

interface PageProps {
  prompt?: string;
  answer?: string;
  /** So much of the answer has been drawn. */
  drawn?: string;
  streaming?: boolean;
  onClose?: () => void;
  revealMessage?: (messageID: string) => Promise<void>;
  isOpen?: boolean;
}

const revealNothing = async () => {};

function Page(props: PageProps) {
  const { prompt = "foo bar", answer = "foo and bar, then foo", drawn, streaming, isOpen = true } = props;
  const messages: FindMessage[] = [
    { id: "m1", role: "user", text: prompt },
    { id: "m2", role: "assistant", text: answer },
  ];
  return (
    <>
      <div data-testid="transcript">
        <div className="thread-message" data-source-message-ids="m1">
          <p data-testid="msg-user">{prompt}</p>
        </div>
        <div className="thread-message" data-source-message-ids="m2">
          <div data-testid="msg-assistant" data-streaming={streaming}>
            <span aria-hidden="true">foo</span>
            <div className="markdown-progressive" aria-busy={drawn !== undefined || undefined}>
              {drawn ?? answer}
            </div>
          </div>
        </div>
      </div>
      {isOpen && (
        <ConversationFindBar
          messages={messages}
          messageFingerprint={prompt + answer}
          revealMessage={props.revealMessage ?? revealNothing}
          onClose={props.onClose ?? (() => {})}
        />
      )}
    </>
  );
}

async function search(text: string): Promise<void> {
  await expect.poll(() => find("conversation-find-input")).not.toBeNull();
  const input = find("conversation-find-input");
  if (input) await userEvent.fill(input, text);
}

beforeEach(() => {
  host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
});

afterEach(() => {
  root.unmount();
  host.remove();
});

test("matches are counted, marked and stepped through", async () => {
  root.render(<Page />);
  await search("foo");
  await expect.poll(marks).toEqual(["[foo]", "foo", "foo"]);
  expect(count()).toBe("1/3");
  await userEvent.keyboard("{Shift>}{Enter}{/Shift}");
  await expect.poll(marks).toEqual(["foo", "foo", "[foo]"]);
  await userEvent.keyboard("{Enter}");
  await expect.poll(count).toBe("1/3");
  await search("nowhere");
  await expect.poll(count).toBe("0/0");
  expect(marks()).toEqual([]);
});

test("a match that runs through several elements is marked in each", () => {
  host.innerHTML = `<div class="thread-message" data-source-message-ids="m"><p data-testid="msg-assistant">a <b>fo</b>o b</p>
    <p data-testid="msg-assistant">bar foo <i>bar</i> end</p></div>`;
  const before = host.innerHTML;
  const match = { messageID: "m", start: 0, end: 0 };
  const clear = keepFindHighlights(host, "foo bar", [match, match], 1);
  expect(marks()).toEqual(["fo", "o b", "bar", "[foo ]", "[bar]"]);
  clear();
  expect(host.innerHTML).toBe(before);
});

test("a match that runs through a table leaves its cells where they are", () => {
  host.innerHTML = `<div class="thread-message" data-source-message-ids="m"><table data-testid="msg-assistant"><tbody>
    <tr>\n<td>foo</td>\n<td>bar</td>\n</tr></tbody></table></div>`;
  keepFindHighlights(host, "foo bar", [{ messageID: "m", start: 0, end: 7 }], 0);
  expect(marks()).toEqual(["[foo]", "[bar]"]);
  expect([...host.querySelectorAll("tr > *")].map(({ localName }) => localName)).toEqual(["td", "td"]);
});

test("toolbars and formulas aren't searched, and a match in closed code opens it", () => {
  host.innerHTML = `<div class="thread-message" data-source-message-ids="m"><div data-testid="msg-assistant">
    <span class="katex">foo</span><figure class="code-block" data-collapsed="true"><b class="code-block-bar">foo</b>
    <pre>foo</pre><button class="code-block-expand">foo</button></figure></div></div>`;
  const expand = vi.fn();
  host.querySelector("button")?.addEventListener("click", expand);
  keepFindHighlights(host, "foo", [{ messageID: "m", start: 0, end: 3 }], 0);
  expect([...host.querySelectorAll("mark")].map((mark) => mark.parentElement?.localName)).toEqual(["pre"]);
  expect(expand).toHaveBeenCalledOnce();
});

test("a message is marked in all of its rows, and a subagent's words in none", () => {
  const said = (text: string) => `<p data-testid="msg-assistant">${text}</p>`;
  host.innerHTML = `<div class="thread-message" data-source-message-ids="m n"><li data-source-message-id="m">Thought</li>
    <li data-source-message-id="n">${said("foo")}</li><li data-source-message-id="m">${said("foo")}
    <div class="subagent-transcript">${said("foo")}</div></li></div>
    <div class="thread-message" data-source-message-ids="m">${said("foo")}</div>`;
  const match = { messageID: "m", start: 0, end: 3 };
  keepFindHighlights(host, "foo", [match, match, match], 1);
  expect([...host.querySelectorAll(".thread-message")].map((row) => row.querySelectorAll("mark").length)).toEqual([
    1, 1,
  ]);
});

test("links in a prompt and answers to questions are marked, and what is folded opens", () => {
  host.innerHTML = `<div class="thread-message" data-source-message-ids="a"><p data-testid="msg-user">foo <a>foo</a></p></div>
    <div class="thread-message" data-source-message-ids="b"><div class="record-stack question-reply-stack"><details>
      <summary><b>Answered</b><span>foo</span></summary><dl><dt>Which?</dt><dd>foo</dd></dl></details></div></div>`;
  const matches = ["a", "a", "b"].map((messageID) => ({ messageID, start: 0, end: 3 }));
  keepFindHighlights(host, "foo", matches, 2);
  expect([...host.querySelectorAll("mark")].map((mark) => mark.parentElement?.localName)).toEqual(["p", "a", "dd"]);
  expect(host.querySelector("details")?.open).toBe(true);
});

test("new text is searched at once, and closing leaves the page as it was", async () => {
  root.render(<Page />);
  await search("bar");
  await expect.poll(marks).toHaveLength(2);
  root.render(<Page answer="bar bar" />);
  await expect.poll(count).toBe("1/3");
  root.render(<Page answer="bar bar" isOpen={false} />);
  await expect.poll(marks).toEqual([]);
  expect(find("msg-assistant")?.lastChild?.textContent).toBe("bar bar");
});

test("quick steps add up, and the place that they lead to stays while the agent writes on", async () => {
  const revealMessage = () => new Promise<void>((resolve) => setTimeout(resolve, 50));
  root.render(<Page revealMessage={revealMessage} />);
  await search("foo");
  await expect.poll(count).toBe("1/3");
  await userEvent.keyboard("{Enter}{Enter}");
  await expect.poll(count).toBe("3/3");
  const scroll = vi.spyOn(Element.prototype, "scrollIntoView");
  root.render(<Page revealMessage={revealMessage} answer="foo and bar, then foo, foo" />);
  await expect.poll(marks).toEqual(["foo", "foo", "[foo]", "foo"]);
  await revealMessage();
  expect([count(), scroll.mock.calls.length]).toEqual(["3/4", 0]);
  scroll.mockRestore();
});

test("a very long answer is marked again when all of it has been drawn", async () => {
  root.render(<Page drawn="foo" />);
  await search("foo");
  await expect.poll(marks).toEqual(["[foo]", "foo"]);
  root.render(<Page />);
  await expect.poll(marks).toEqual(["[foo]", "foo", "foo"]);
});

test("a match keeps its mark when the row is drawn anew", async () => {
  root.render(<Page />);
  await search("then");
  await expect.poll(marks).toEqual(["[then]"]);
  const answer = find("msg-assistant");
  answer?.replaceChildren(Object.assign(document.createElement("a"), { textContent: "and then some" }));
  await expect.poll(marks).toEqual(["[then]"]);
  answer?.replaceChildren();
  await expect.poll(marks).toEqual([]);
});

test("the answer to a report on background work is searched too", () => {
  const report = "orvane-background-task-reminder:\nbackground task tool_1 (done)";
  const parts = {
    ...partsIn("msg_0", toolPart("task", { metadata: { taskId: "tool_1", background: true, status: "running" } })),
    ...partsIn("msg_1", textPart(report, { synthetic: true })),
    ...partsIn("msg_2", textPart("All **gauges** read")),
  };
  const answer = { ...answerMessage("msg_2", 3), parentID: "msg_1" };
  const messages = [answerMessage("msg_0", 1), userMessage("msg_1", 2), answer];
  const rows = conversationFindRows(messages, parts, [], () => "<p>All <b>gauges</b> read</p>");
  expect(rows).toEqual([{ id: "msg_2", role: "assistant", text: "All gauges read" }]);
});

test("the words of a question that timed out are searched too", () => {
  const text = `SYSTEM timeout decision for question q1:
Which harbour?
System timeout default: ["Southbay"]
Explicit defaults now apply; this is NOT a user answer or approval. Empty choices remain unanswered: keep dependent work pending, never invent facts, credentials or authorization. Continue applicable defaults without a second wait. The first user supplement supersedes these choices for subsequent work.`;
  const metadata = { questionID: "q1", source: "timeout_default" };
  const parts = partsIn("msg_1", textPart(text, { synthetic: true, metadata }));
  const [row] = conversationFindRows([userMessage("msg_1", 1)], parts, [], (markdown) => markdown);
  expect(row?.text).toMatch(/Which harbour\?\nSouthbay$/);
});

test("a row that is still written stays unmarked, so that no text is doubled", async () => {
  root.render(<Page streaming answer="foo" />);
  await search("foo");
  await expect.poll(count).toBe("1/2");
  expect(marks()).toEqual(["[foo]"]);
  root.render(<Page streaming answer="foo and more foo" />);
  await expect.poll(count).toBe("1/3");
  expect(find("msg-assistant")?.textContent).toBe("foofoo and more foo");
});

test("the newest query wins over a slow reveal", async () => {
  let finish = () => {};
  const slow = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const revealMessage = vi.fn((id: string) => (id === "m1" ? slow : Promise.resolve()));
  root.render(<Page prompt="foo" answer="bar" revealMessage={revealMessage} />);
  await search("foo");
  await expect.poll(() => revealMessage.mock.calls.length).toBeGreaterThan(0);
  await search("bar");
  await expect.poll(marks).toEqual(["[bar]"]);
  finish();
  await new Promise(requestAnimationFrame);
  expect(marks()).toEqual(["[bar]"]);
});

test("Escape closes, except from another field", async () => {
  const onClose = vi.fn();
  root.render(<Page onClose={onClose} />);
  await expect.poll(() => document.activeElement?.getAttribute("type")).toBe("search");
  await userEvent.keyboard("{Escape}");
  expect(onClose).toHaveBeenCalledTimes(1);
  const other = document.createElement("textarea");
  host.append(other);
  other.focus();
  await userEvent.keyboard("{Escape}");
  expect(onClose).toHaveBeenCalledTimes(1);
  other.blur();
  await userEvent.keyboard("{Escape}");
  expect(onClose).toHaveBeenCalledTimes(2);
});
