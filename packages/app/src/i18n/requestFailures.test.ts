import { expect, it } from "vitest";
import { testPage } from "../../test/page";
import { describeRequestFailure, type RequestFailureContext } from "./requestFailures";
import { setLocale } from "./translate";

const HISTORY = "Could not load earlier conversation content";
const SESSION = "Could not load conversation content";
const READ = "Could not read permission status";
const WRITE = "Could not change permission level";

it.each<[error: unknown, context: RequestFailureContext, text: string]>([
  [{ status: 404 }, "permission-read", `${READ} (HTTP 404): Conversation or endpoint not found.`],
  [new Error("odd"), "permission-write", `${WRITE}. Please retry.`],
  [{ status: 501 }, "session-load", `${SESSION} (HTTP 501): The Engine cannot process`],
  [{ status: 501 }, "permission-write", `${WRITE} (HTTP 501): The current Engine does not provide`],
  [{ status: 405 }, "history-load", `${HISTORY} (HTTP 405). Please retry.`],
  [{ status: 500, message: "Timed out" }, "history-load", `${HISTORY} (HTTP 500): Request timed out.`],
  [new Error("HTTP（503） upstream"), "history-load", `${HISTORY} (HTTP 503): The Engine cannot process`],
  ["HTTP 200", "session-load", `${SESSION}. Please retry.`],
  [{ status: 302, message: "Failed to fetch" }, "session-load", `${SESSION}: Could not connect`],
  [{ status: 409 }, "session-load", `${SESSION} (HTTP 409): The Engine is busy`],
  [undefined, "session-load", `${SESSION}. Please retry.`],
])("%j while %s", (error, context, text) => {
  testPage();
  setLocale("en");
  expect(describeRequestFailure(error, context).slice(0, text.length)).toBe(text);
});
