import { expect, test } from "vitest";
import { textPart } from "../../../test/records";
import { isEquivalentPath, relativePathInsideWorkspace, workspaceRelativePath } from "../../util/paths";
import { redactCommandSecrets } from "./commandSecrets";
import { findDeliverablePathsInAnswer, findDeliveryLinks, findWorkspacePathsInText } from "./deliverables";
import { classifyDocumentError } from "./documentErrors";
import { extractAnswerLinks } from "./outputs/answerLinks";
import { describePeerDeliveryFailure, parseCrossSessionMessageTag, parsePeerMessage } from "./peerMessages";
import { redactSecretText } from "./redaction";
import { progressStatusText } from "./toolFamilies";

/** Long enough that a pattern of quadratic time needs minutes and runs into the test's time limit. */
const run = (piece: string) => piece.repeat(400_000 / piece.length);
const noticeBody = (text: string) =>
  parsePeerMessage([textPart(text, { synthetic: true, metadata: { kind: "peer-notice" } })])?.body;
const secretNames = Array.from({ length: 12_000 }, (_, index) => `a${index}token=x`).join("&");

test.each<[string, () => unknown, unknown]>([
  ["blanks before a sign", () => redactSecretText(`a${run(" ")}= token=x`).slice(-16), "token=[REDACTED]"],
  ["keys without end", () => redactSecretText(`${run("a:")} token=x`).slice(-16), "token=[REDACTED]"],
  ["secrets in one link", () => redactSecretText(`http://h/?${secretNames}`).includes("=x"), false],
  ["one word of 8 MB", () => redactSecretText("x".repeat(8e6)), "[REDACTED]"],
  ["a name of 8 MB", () => redactCommandSecrets(`${"a-".repeat(4e6)} token=x`).slice(-16), "token=[REDACTED]"],
  ["quotes of a command", () => redactCommandSecrets(`${run(`'a' "b" `)}token=x`).slice(-16), "token=[REDACTED]"],
  ["quotes that don't close", () => redactSecretText(run(`a="b\\" token="c\\" `)).includes("c"), false],
  ["half a complaint", () => classifyDocumentError(run("provider connection ")).kind, "unknown"],
  ["paths that are none", () => findWorkspacePathsInText("/w", [`${run(" /w//a.md")} /w/b.md`]), ["b.md"]],
  ["separators", () => findDeliverablePathsInAnswer("/w", [`saved ${run("/")}`]), []],
  ["links that don't close", () => findDeliveryLinks(`saved ${run("[a](")}${run("[a](<")} [b](b.pdf)`), ["b.pdf"]],
  ["blanks in a link", () => findDeliveryLinks(`saved [a](${run(" ")}`), []],
  ["backticks", () => findDeliveryLinks(`saved ${run("`")} [b](b.pdf)`), ["b.pdf"]],
  ["full stops in an address", () => extractAnswerLinks([textPart(`http://h/${run(".")}a`)]).length, 1],
  ["blanks in a notice", () => noticeBody(`Your message to${run(" ")}a`), "Your message to a"],
  ["a notice that repeats", () => noticeBody(`${run("Your message to dropped ")}(x)`), "跨会话消息未投递（x）。"],
  ["half a reason", () => describePeerDeliveryFailure(`${run("queue ")}refused`), "对方当前不接受跨会话消息"],
  ["tags that don't close", () => parseCrossSessionMessageTag(run("<cross-session-message ")), undefined],
  ["blanks in a progress line", () => progressStatusText(`${run(" ")}a`, false), "a"],
  ["separators in a folder", () => workspaceRelativePath(`C:${run("/")}a`, "b"), undefined],
  ["separators in a link", () => relativePathInsideWorkspace(`${run("/")}a`, "/b"), undefined],
  ["separators in a drive path", () => isEquivalentPath(`C:${run("/")}a`, "C:/a"), false],
])("%s", (_, read, result) => {
  expect(read()).toEqual(result);
});
