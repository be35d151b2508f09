import type { MessagePart } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { textPart, toolPart } from "../../../test/records";
import { type ConversationExport, type ExportMessage, exportConversationMarkdown } from "./exportMarkdown";
import { messagesThroughRevertPoint, visibleMessagesAtRevert, visibleTextOfParts } from "./revertPoint";

const answer = (...parts: MessagePart[]): ExportMessage => ({ id: "msg_a", role: "assistant", parts });
const exported = (message: ExportMessage, options: Partial<ConversationExport> = {}) =>
  exportConversationMarkdown({ title: "T", messages: [message], ...options });

test("the title is safe in any viewer", () => {
  expect(exportConversationMarkdown({ title: "Bob's notes [v2]", messages: [] })).toBe("# Bob&#39;s notes \\[v2\\]\n");
  expect(exportConversationMarkdown({ title: "\u0000\n", messages: [] })).toBe("# Conversation\n");
});

test("words stay as written, everything else folds away", () => {
  const parts = [
    textPart("<thinking>\nplan\n</thinking>\n**Done** <b>"),
    textPart("hidden", { synthetic: true }),
    toolPart("read", { title: "a_b.ts", output: "\u001b[32m1 < 2\u001b[0m" }),
  ];
  expect(exported(answer(...parts))).toBe(`# T

## Assistant

**Done** <b>

<details>
<summary>read — a_b.ts</summary>

<p><strong>Status:</strong> <code>completed</code></p>

<pre>1 &lt; 2</pre>

</details>
`);
  expect(exported(answer(...parts), { includeReasoning: true })).toContain("<summary>Reasoning</summary>\n\nplan\n");
  expect(exported(answer({ ...textPart(""), type: "step-finish" }))).toBe("# T\n");
});

test("long output is cut to its limit", () => {
  const output = (limit?: number) => {
    const document = exported(answer(toolPart("bash", { output: "x".repeat(5000) })), {
      ...(limit !== undefined && { maxToolOutputChars: limit }),
    });
    return /<pre>([\s\S]*)<\/pre>/.exec(document)?.[1];
  };
  expect(output()).toHaveLength(4000);
  expect(output()).toMatch(/\n… \[output truncated\]$/);
  expect(output(10)).toBe("x".repeat(10));
});

test("no secret of a tool call leaves the application", () => {
  const call = toolPart("bash", {
    input: { command: "API_KEY=hunter2 deploy" },
    output: "Authorization: Bearer hunter2\ncommit 0123456789abcdef0123456789abcdef01234567",
  });
  const clone = toolPart("bash", { title: "", input: { command: "git clone https://lin:hunter2@host.test/a" } });
  const page = toolPart("webfetch", { title: "https://host.test/?key=sk-hunter2hunter2" });
  const questions = [{ question: "Which user?" }, { question: "Which key?", secret: true }];
  const told = "lin, hunter2";
  const state = { title: told, output: told, error: told, metadata: { output: told, answers: [["lin"], ["hunter2"]] } };
  const question = toolPart("question", { ...state, input: { questions } });
  const document = exported(answer(call, clone, page, question));
  expect(document).not.toContain("hunter2");
  expect(document).toContain("<pre>Which user? lin\nWhich key? [REDACTED]</pre>");
  expect(document).toContain("$ git clone https://[REDACTED]@host.test/a");
  expect(document).toContain("commit 0123456789abcdef0123456789abcdef01234567");
});

test("files of a patch are listed up to a hundred", () => {
  const files = Array.from({ length: 101 }, (_, index) => `f${index}`);
  const document = exported(answer({ ...textPart(""), type: "patch", files }));
  expect(document).toContain("<li><code>f99</code></li></ul><p>… 1 more files</p>\n</details>");
  expect(document).not.toContain("f100");
});

test("a letter to another conversation says what became of it", () => {
  const call = toolPart("send_message", {
    input: { to: "Bob", message: "Hi", notify_when_idle: true },
    metadata: { status: "delivered", success: false, targetSessionID: "ses_2" },
    output: "Not delivered to that session's agent. Too busy.",
  });
  const document = exported(answer(call));
  expect(document).toContain("<summary>send_message — to Bob</summary>");
  for (const text of [
    "Bob &#40;ses&#95;2&#41;",
    "<code>error</code>",
    "Subscribe:</strong> <code>notify&#95;when&#95;idle",
    "<pre>Hi</pre>",
    "<pre>Too busy.</pre>",
  ]) {
    expect(document).toContain(text);
  }
});

test("messages end at the revert point", () => {
  const messages = ["a", "b", "c"].map((id, created) => ({ id, time: { created } }));
  const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id).join("");
  expect(ids(messagesThroughRevertPoint(messages, "b"))).toBe("ab");
  expect(messagesThroughRevertPoint(messages, "gone")).toBe(messages);
  expect(ids(visibleMessagesAtRevert(messages, "b", "b"))).toBe("a");
  expect(visibleTextOfParts([textPart("<thinking>\nx\n</thinking>"), textPart(" a "), textPart("b")])).toBe("a \nb");
});
