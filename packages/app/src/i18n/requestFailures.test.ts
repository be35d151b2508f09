import { expect, it } from "vitest";
import { testPage } from "../../test/page";
import { ApiResponseError, EngineError } from "../util/engineHttp";
import { describeRequestFailure, type RequestFailureContext, requestFailureText } from "./requestFailures";
import { setLocale } from "./translate";

const HISTORY = "Could not load earlier conversation content";
const SESSION = "Could not load conversation content";
const READ = "Could not read permission status";
const WRITE = "Could not change permission level";

const refused = (status: number, detail?: string) => new ApiResponseError(status, detail);

it.each<[error: unknown, context: RequestFailureContext, text: string]>([
  [refused(404), "permission-read", `${READ} (HTTP 404): Conversation or endpoint not found.`],
  [new Error("odd"), "permission-write", `${WRITE}. Please retry.`],
  [refused(501), "session-load", `${SESSION} (HTTP 501): The Engine cannot process`],
  [refused(501), "permission-write", `${WRITE} (HTTP 501): The current Engine does not provide`],
  [refused(405), "history-load", `${HISTORY} (HTTP 405). Please retry.`],
  [refused(500, "Timed out"), "history-load", `${HISTORY} (HTTP 500): The Engine cannot process`],
  [refused(504), "history-load", `${HISTORY} (HTTP 504): Request timed out.`],
  [new EngineError("timeout", ""), "session-load", `${SESSION}: Request timed out.`],
  [new EngineError("unreachable", ""), "session-load", `${SESSION}: Could not connect`],
  [new EngineError("unreadable", ""), "session-load", `${SESSION}: The Engine's answer could not be read`],
  [refused(409), "session-load", `${SESSION} (HTTP 409): The Engine is busy`],
  [undefined, "session-load", `${SESSION}. Please retry.`],
])("%s while %s", (error, context, text) => {
  testPage();
  setLocale("en");
  expect(describeRequestFailure(error, context).slice(0, text.length)).toBe(text);
});

it.each([
  ["zh-CN", new EngineError("unreachable", "Failed to fetch"), "无法连接 Engine，请检查连接后重试。"],
  ["en", refused(409, "Session is busy"), "The Engine is busy or its state has changed. Please retry later."],
  ["en", refused(409, "A merge is in progress"), "A merge is in progress"],
  ["en", refused(409), "The Engine is busy or its state has changed. Please retry later."],
  ["zh-CN", refused(400, "nothing to commit"), "nothing to commit"],
  ["zh-CN", refused(500, "disk full"), "disk full"],
  ["en", refused(502, "<html>"), "The Engine cannot process the request right now. Please retry later."],
  ["en", refused(422), "That didn't work. Please retry."],
  ["zh-CN", new Error("当前目录不是 Git 仓库"), "当前目录不是 Git 仓库"],
] as const)("in %s, %s reads as a sentence", (locale, error, text) => {
  testPage();
  setLocale(locale);
  expect(requestFailureText(error)).toBe(text);
});

it.each([
  [refused(422), "Commit failed"],
  [refused(500), "Commit failed"],
  [undefined, "Commit failed"],
  [refused(500, "disk full"), "disk full"],
  [new EngineError("timeout", ""), "Request timed out. Please retry."],
])("%s is shown as the caller's text, unless the error says more", (error, text) => {
  testPage();
  setLocale("en");
  expect(requestFailureText(error, "Commit failed")).toBe(text);
});
