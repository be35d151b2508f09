import type { MessagePart } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { speakEnglish } from "../../../../test/language";
import { answerMessage, partsIn, textPart, toolPart, userMessage } from "../../../../test/records";
import { extractAnswerLinks } from "./answerLinks";
import { createSessionOutputsMemo, messageOutputSignature, sourceFileAvailabilityRequest } from "./outputs";
import { buildSessionOutputs, type SessionOutputsInput } from "./projection";
import { collectSessionSourceFiles, inlineImageDataUrl } from "./sourceFiles";

function outputsInput(parts: readonly MessagePart[], more: Partial<SessionOutputsInput> = {}): SessionOutputsInput {
  return {
    directory: "/w",
    sessionID: "ses_1",
    messages: [answerMessage("msg_a", 1)],
    parts: partsIn("msg_a", ...parts),
    sessionDiff: [],
    shells: [],
    ...more,
  };
}

const EXPORT = {
  kind: "artifact-export",
  format: "pdf",
  specPath: "/w/s.json",
  artifactPath: "/w/a.pdf",
  mime: "application/pdf",
  quality: { errors: 0, warnings: 0 },
};

test("a file is named once, by what says most about it", () => {
  const input = outputsInput(
    [
      textPart("已导出 /w/a.pdf"),
      toolPart("office", { metadata: EXPORT }, { id: "e" }),
      { ...textPart(""), type: "patch", files: ["a.pdf"] },
    ],
    { sessionDiff: [{ file: "a.pdf", additions: 4 }] },
  );
  expect(buildSessionOutputs(input).artifacts).toEqual([
    expect.objectContaining({ path: "a.pdf", origin: "export", added: 4, format: "pdf", relativeSpecPath: "s.json" }),
  ]);
  const twice = [{ file: "Docs/A.md" }, { file: "c:/work/docs/a.md" }];
  expect(buildSessionOutputs(outputsInput([], { directory: "C:\\Work", sessionDiff: twice })).artifacts).toHaveLength(
    1,
  );
});

test("what was undone is no output any more", () => {
  const changed = (id: string, file: string) => userMessage(id, 1, { summary: { diffs: [{ file }] } });
  const messages = [changed("msg_1", "kept.md"), changed("msg_2", "undone.md")];
  const { project } = createSessionOutputsMemo();
  const pathsAt = (revertMessageID?: string) =>
    project(
      outputsInput([], { messages, sessionDiff: [{ file: "undone.md" }], revertMessageID, revision: 1 }),
    ).summary.artifacts.map(({ path }) => path);
  expect(pathsAt()).toEqual(["undone.md", "kept.md"]);
  expect(pathsAt("msg_2")).toEqual(["kept.md"]);
});

test("a record that is changed in place gives what it says now", () => {
  const input = outputsInput([textPart("已导出 /w/a.pdf"), toolPart("bash", { status: "running" }, { id: "b" })]);
  const [answer = {}, call = {}] = input.parts["msg_a"] ?? [];
  const pathsOf = () => buildSessionOutputs(input).artifacts.map(({ path }) => path);
  expect(pathsOf()).toEqual(["a.pdf"]);
  Object.assign(answer, { text: "已导出 /w/b.pdf，见 https://host.test/b" });
  Object.assign(call, { state: toolPart("bash", { output: "已导出 /w/c.pdf" }).state });
  expect(pathsOf()).toEqual(["b.pdf", "c.pdf"]);
  expect(buildSessionOutputs(input).references).toHaveLength(1);
});

test("a check waits until its document is exported", () => {
  const check = toolPart("office", { metadata: { ...EXPORT, kind: "artifact-validation" } }, { id: "v" });
  expect(buildSessionOutputs(outputsInput([check])).artifactChecks).toHaveLength(1);
  const exported = toolPart("office", { metadata: EXPORT }, { id: "e" });
  expect(buildSessionOutputs(outputsInput([check, exported])).artifactChecks).toEqual([]);
});

test("links of an answer, without those of previews", () => {
  const preview = { ...EXPORT, kind: "artifact-preview", previewURL: "http://localhost:3000", revision: 1 };
  const text = textPart("See http://localhost:3000/ and https://host.test/docs/。另见 https://host.test/a(b)).");
  expect(buildSessionOutputs(outputsInput([text, toolPart("office", { metadata: preview })])).references).toEqual([
    { url: "https://host.test/docs/", label: "host.test/docs" },
    { url: "https://host.test/a(b)", label: "host.test/a(b)" },
  ]);
});

test.each([
  ["**https://host.test/a**", ["https://host.test/a"]],
  ["[https://host.test/a](https://host.test/b)", ["https://host.test/a", "https://host.test/b"]],
  [
    "| `https://host.test/a`|https://host.test/b| (https://host.test/c)",
    ["a", "b", "c"].map((name) => `https://host.test/${name}`),
  ],
])("%s names its pages without the marks around them", (text, urls) => {
  expect(extractAnswerLinks([textPart(text)]).map(({ url }) => url)).toEqual(urls);
});

test("the newest subagents are listed, those at work first", () => {
  speakEnglish();
  const calls = Array.from({ length: 14 }, (_, index) =>
    toolPart("task", { time: { start: index, end: index + 1 } }, { id: `p${index}` }),
  );
  const running = toolPart("task", { status: "running", input: { subagent_type: "scout" } }, { id: "live" });
  const failed = toolPart("task", { status: "error" }, { id: "bad" });
  const activeSessionIDs = new Set(["ses_1"]);
  const { subagents } = buildSessionOutputs(outputsInput([...calls, failed, running], { activeSessionIDs }));
  expect(subagents).toMatchObject({ total: 16, running: 1, completed: 14, failed: 1 });
  expect(subagents.items.map(({ partID }) => partID).slice(0, 4)).toEqual(["live", "bad", "p13", "p12"]);
  expect(subagents.items).toHaveLength(12);
  expect(subagents.items[0]).toMatchObject({ agent: "@scout", label: "Subagent task" });
  const stopped = toolPart("task", { metadata: { status: "killed" }, time: { start: 5, end: 6 } }, { id: "stopped" });
  const troubled = buildSessionOutputs(outputsInput([failed, stopped, stopped])).subagents;
  expect(troubled.items.map(({ partID }) => partID)).toEqual(["stopped", "bad"]);
  const idle = buildSessionOutputs(outputsInput([running], { activeSessionIDs: new Set() }));
  expect(idle.subagents.interrupted).toBe(1);
});

test("a background command stays listed after the engine has forgotten it", () => {
  const command = toolPart("bash", {
    input: { command: "npm start" },
    metadata: { background: true, shellId: "sh_1" },
  });
  expect(buildSessionOutputs(outputsInput([command])).processes).toMatchObject([{ id: "sh_1", historical: true }]);
  const shell = {
    id: "sh_1",
    sessionID: "ses_1",
    type: "shell",
    command: "npm start",
    status: "running",
    startedAt: 1,
  } as const;
  expect(buildSessionOutputs(outputsInput([command], { shells: [shell] })).processes).toEqual([shell]);
});

test("nothing is built again while nothing has changed", () => {
  const memo = createSessionOutputsMemo();
  const input = outputsInput([textPart("x")], { revision: 1 });
  const first = memo.project(input);
  expect(memo.project({ ...input })).toBe(first);
  expect(memo.project({ ...input, backgroundTaskVersion: 2 })).not.toBe(first);
  const unrevised = outputsInput([textPart("exported /w/a.pdf")]);
  const before = memo.project(unrevised);
  expect(memo.project(outputsInput([textPart("exported /w/b.pdf")]))).not.toBe(before);
  expect(messageOutputSignature(answerMessage("msg_a", 1), [textPart("plain words")])).toBeUndefined();
});

test("pasted pictures get names that tell them apart", () => {
  speakEnglish();
  const created = new Date(2026, 2, 4, 9, 5, 3).getTime();
  const image = (id: string, filename: string, url = `data:image/png;base64,${id}`): MessagePart => ({
    ...textPart(""),
    id,
    type: "file",
    mime: "image/png",
    filename,
    url,
  });
  const parts = [image("a", "clipboard.png"), image("b", "clipboard.png"), image("c", "image.png", "file:///w/c.png")];
  const files = collectSessionSourceFiles([userMessage("msg_u", created)], partsIn("msg_u", ...parts));
  expect(files.map(({ name }) => name)).toEqual([
    "Screenshot 03-04 09:05:03.png",
    "Screenshot 03-04 09:05:03 (2).png",
    "image.png",
  ]);
  expect(sourceFileAvailabilityRequest(files).paths).toEqual(["/w/c.png"]);
  const [first] = files;
  if (!first) throw new Error("no file");
  const tooLong = `data:image/png,${"x".repeat(41_944_050)}`;
  expect(inlineImageDataUrl({ ...first, url: tooLong })).toBeUndefined();
});
