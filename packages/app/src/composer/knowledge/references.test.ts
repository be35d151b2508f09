import { expect, test } from "vitest";
import { buildKnowledgeReferenceQuestion, findKnowledgeReferences, parseKnowledgeReference } from "./references";

const REFERENCE = {
  type: "orvane.knowledge-reference",
  version: 1,
  nexil: "https://k.example/",
  projectId: "prj_0123abcd-0123-0123-0123-0123456789ab",
  path: "notes/a.md",
  revision: "a".repeat(40),
};

test("references are found wherever they stand in a draft", () => {
  const other = `{"a": "}", "b": {}}`;
  const question = buildKnowledgeReferenceQuestion(parseKnowledgeReference(JSON.stringify(REFERENCE)));
  const found = [{ ...REFERENCE, nexil: "https://k.example" }];
  expect(findKnowledgeReferences(`${other}\n${question}`)).toEqual(found);
  expect(findKnowledgeReferences(`{ "${other} {\n${question}`)).toEqual(found);
  const compact = JSON.stringify({ ...REFERENCE, title: 'a "{" b' });
  expect(findKnowledgeReferences(`{} a 5" board ${compact} and {${other}`)).toMatchObject([{ title: 'a "{" b' }]);
});

test("a long draft with open braces is read in one pass", () => {
  const code = 'if (tide > 3) { say("flood");\n'.repeat(20_000);
  const startedAt = performance.now();
  expect(findKnowledgeReferences(code + JSON.stringify(REFERENCE))).toHaveLength(1);
  expect(performance.now() - startedAt).toBeLessThan(1_000);
});

test.each([
  [{ path: "../a.md" }, "路径"],
  [{ path: "a//b" }, "路径"],
  [{ revision: "main" }, "版本"],
  [{ nexil: "https://user:word@k.example" }, "凭据"],
  [{ nexil: "file:///etc" }, "凭据"],
  [{ projectId: "prj_1" }, "项目"],
  [{ version: 2 }, "不兼容"],
  [{ run: "now" }, "不支持"],
])("a reference with %o is refused", (change, message) => {
  expect(() => findKnowledgeReferences(JSON.stringify({ ...REFERENCE, ...change }))).toThrow(message);
});
