import { expect, test } from "vitest";
import { answerMessage, partsIn, toolPart } from "../../../test/records";
import {
  filterDeliverableArtifacts,
  findDeliverablePathsInAnswer,
  findDeliveryLinks,
  findWorkspacePathsInText,
  type SessionArtifact,
} from "./deliverables";
import { collectOfficeArtifactChecks, officeArtifactEvidence } from "./officeChecks";

test.each([
  ["/w", "wrote (/w/out/my report v1.2.pdf)", ["out/my report v1.2.pdf"]],
  ["/w", "\u001b[32m/w/a.md\u001b[0m", ["a.md"]],
  ["/w", "x/w/a.md and /wide/a.md", []],
  ["/w", "see /w/a.md.", []],
  ["/w", "/w/v1.2/a.md, /w/src/a.ts", ["v1.2/a.md"]],
  ["/w", "cp /w/a.py /w/b.md\n/w/c\n.md", ["b.md"]],
  ["C:\\Work\\", "[a](sandbox:/C:\\Work\\a.pdf)", ["a.pdf"]],
  ["C:\\Work", "c:/work/Docs/A.docx", ["Docs/A.docx"]],
  ["/", "saved /tmp/a.csv", ["tmp/a.csv"]],
])("documents of %s in %j", (directory, text, paths) => {
  expect(findWorkspacePathsInText(directory, [text])).toEqual(paths);
});

test("an answer hands over files where it says so", () => {
  const answer = "已导出 /w/a.pdf\nuse /w/b.pdf\nsaved: https://host.test/w/c.pdf";
  expect(findDeliverablePathsInAnswer("/w", [answer])).toEqual(["a.pdf"]);
  const links = `The report was exported: [report](out/report.docx) and ![image](a.png)
Saved \`\`a \` [x](in-code.pdf)\`\` and \` [y](after-tick.pdf "Title")
I could not download [that](b.pdf)
已生成 [数据](<sandbox:/w/a b.json>)、[site](https://host.test/c.pdf)
已保存 [[新] 报表 (1).xlsx](账簿/[新] 报表 (1).xlsx "表")和[图](图(2).png)
\`\`\`
exported [x](in-fence.pdf)
\`\`\`
    exported [x](indented.pdf)`;
  expect(findDeliveryLinks(links)).toEqual([
    "out/report.docx",
    "after-tick.pdf",
    "sandbox:/w/a b.json",
    "账簿/[新] 报表 (1).xlsx",
    "图(2).png",
  ]);
});

test.each([
  [
    "**已生成以下文件：**\n\n1. [a](a.docx)：共四章\n- [x](x.pdf) 未能生成\n另见 [y](y.docx)\n- [z](z.docx)",
    ["a.docx"],
  ],
  ["报告已生成，您可以下载：\n| 文件 |\n|---|\n| [a](a.docx) |\n\n结论见 [x](x.md)", ["a.docx"]],
  ["I've saved two files.\n\n📄 [a](a.docx)\n📊 [b](b.xlsx)\n\n**Sources**\n* [x](x.csv)", ["a.docx", "b.xlsx"]],
  [
    "已创建：\n### 合同\n- 正文\n    - [a](a.docx)\n### 报表\n[b](b.xlsx)\n### 使用的原始文件\n- [x](x.pdf)",
    ["a.docx", "b.xlsx"],
  ],
  ["已根据以下资料生成报告：\n- [x](x.pdf)\n\n已根据 [y](y.docx) 生成 [a](a.docx)", ["a.docx"]],
  ["已完成：\n- 创建了测试\n- 说明见 [x](x.md)", []],
  ["The files were not created:\n- [x](x.md)", []],
])("an announcement speaks for the files below it, and for no others: %j", (answer, files) => {
  expect(findDeliveryLinks(answer)).toEqual(files);
});

test("the agent's working files are no results", () => {
  const artifact = (path: string, more: Partial<SessionArtifact> = {}): SessionArtifact => ({
    path,
    source: "session",
    ...more,
  });
  const kept = (...artifacts: SessionArtifact[]) =>
    filterDeliverableArtifacts({ artifacts, officePreviews: [], artifactChecks: [] }).map(({ path }) => path);
  const page = artifact("out/slide-3.png");
  expect(kept(page)).toEqual(["out/slide-3.png"]);
  expect(kept(page, artifact("deck.pptx"))).toEqual(["deck.pptx"]);
  expect(kept(artifact("tmp/render/a.png"), artifact(".orvane/a.md"), artifact("a.ts"))).toEqual([]);
  const exported = { origin: "export", format: "pdf", relativeSpecPath: "specs/a.json" } as const;
  expect(kept(artifact("specs/a.md"), artifact("specs/a.pdf", exported))).toEqual(["specs/a.pdf"]);
});

test("issues decide over a document, unless one of them isn't understood", () => {
  const issue = (level: string, more = {}) => ({ level, message: "m", ...more });
  const blocking = [issue("warning"), issue("warning", { blocksExport: true })];
  expect(officeArtifactEvidence({ issues: blocking }, "export")).toMatchObject({
    status: "failed",
    warnings: 2,
    blockers: 1,
  });
  const quality = { errors: 0, warnings: 0 };
  expect(officeArtifactEvidence({ issues: [issue("info")], quality }, "export")).toMatchObject({
    status: "verified",
    blockers: 0,
  });
  expect(officeArtifactEvidence({ issues: [issue("info")] }, "export")).toBeUndefined();
});

test("checks count only for files of the workspace and previews of this machine", () => {
  const word = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";
  const kinds = (metadata: object) =>
    collectOfficeArtifactChecks({
      sessionID: "ses_1",
      workspaceDirectory: "/w",
      messages: [answerMessage("msg_a", 1)],
      parts: partsIn("msg_a", toolPart("office", { metadata: { format: "document", ...metadata } })),
    }).map(({ kind }) => kind);
  const exported = { kind: "artifact-export", artifactPath: "/w/A.DOCX", mime: word };
  expect(kinds(exported)).toEqual(["export"]);
  expect(kinds({ ...exported, mime: "application/msword" })).toEqual([]);
  expect(kinds({ ...exported, artifactPath: "/v/a.docx" })).toEqual([]);
  const preview = (previewURL: string) => kinds({ kind: "artifact-preview", previewURL, revision: 1 });
  expect(preview("http://localhost:3000/a")).toEqual(["preview"]);
  expect(
    [preview("https://localhost/a"), preview("http://me@localhost/"), preview("http://host.test/")].flat(),
  ).toEqual([]);
  expect(kinds({ kind: "artifact-validation", specPath: "/w/a.json" })).toEqual([]);
});
