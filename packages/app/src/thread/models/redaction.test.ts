import { expect, test } from "vitest";
import { redactCommandSecrets } from "./commandSecrets";
import { createRedactionBudget, formatRedactedInput, redactStructuredValue } from "./redactedInput";
import {
  isSensitiveKeyName,
  redactAndTruncateText,
  redactKeyValueSecrets,
  redactKnownSecrets,
  redactSecretText,
} from "./redaction";

const R = String.raw;
const HEX_40 = "0123456789abcdef0123456789abcdef01234567";

test("a key is sensitive by its whole name or its end", () => {
  const sensitive = ["accessToken", "access-token", "ACCESS_TOKEN", "db_password", "x-api-key", "csrf_token"];
  expect(sensitive.filter((key) => !isSensitiveKeyName(key))).toEqual([]);
  expect(["max_tokens", "tokenizer", "author"].filter(isSensitiveKeyName)).toEqual([]);
});

test.each([
  ["db_password=x max_tokens=5", "db_password=[REDACTED] max_tokens=5"],
  ["error: password=hunter2", "error: password=[REDACTED]"],
  ['{"token": "a b", "n": 1}', '{"token": [REDACTED], "n": 1}'],
  [R`{\"secret\":\"a b\",\"n\":1}`, R`{\"secret\":[REDACTED],\"n\":1}`],
  [R`{"password": "a\"b c", "n": "\"1\""}`, R`{"password": [REDACTED], "n": "\"1\""}`],
  ['{"msg":"password=abc"}', '{"msg":"password=[REDACTED]"}'],
  ["run --api-key abc --verbose", "run --api-key [REDACTED] --verbose"],
  ["GET /x?token=abc&page=2", "GET /x?token=[REDACTED]&page=2"],
  ["Authorization: Bearer abc.def", "Authorization:[REDACTED]"],
  ["Authorization=Bearer abc next", "Authorization=[REDACTED] next"],
  ["Set-Cookie: a=1; b=2\nok", "Set-Cookie:[REDACTED]\nok"],
  ["a -----BEGIN RSA PRIVATE KEY-----\nxx\n-----END RSA PRIVATE KEY----- b", "a [REDACTED] b"],
  ["a -----BEGIN PRIVATE KEY-----\nxx and the rest", "a [REDACTED]"],
  ['password="cut in the middle of', "password=[REDACTED]"],
  ["Cookie: a=1; session=topsecret", "Cookie:[REDACTED]"],
  [
    "at postgres://lin:p@ss:1@db:5432/x, ssh://git@host.test",
    "at postgres://lin:[REDACTED]@db:5432/x, ssh://git@host.test",
  ],
])("keys and values: %s", (text, redacted) => {
  expect(redactKeyValueSecrets(text)).toBe(redacted);
});

test.each([
  [HEX_40, "[REDACTED]"],
  [`/objects/${HEX_40}`, `/objects/${HEX_40}`],
  [`${HEX_40}.json`, `${HEX_40}.json`],
  ["basic dXNlcjpwYXNz ok", "[REDACTED] ok"],
  ["key sk-abcdefgh12345678 ok", "key [REDACTED] ok"],
  ["see https://me:pw@host.test/a?token=x&b=1", "see https://[REDACTED]@host.test/a?token=[REDACTED]&b=1"],
  ["http://h.test/?token=x&b=1&token=y", "http://h.test/?token=[REDACTED]&b=1&token=[REDACTED]"],
  ["password='it\\'s me' next", "password=[REDACTED] next"],
  ["\u0007 line\n", "line"],
])("texts on show: %s", (text, redacted) => {
  expect(redactSecretText(text)).toBe(redacted);
});

test.each([
  R`{"say": "he said \"hi\"", "path": "C:\\a"}`,
  "const token: string = readToken(); if (token == other) return (token) => Token::new();",
  'password="" cookie: {\n  secure: true }\nPassword:\nConnected',
  "# Basic usage\nHTTPS://Host.test/%7Ea?b=1 and http://localhost:3000?to=a@b.test",
])("a text without secrets stays as it was written: %s", (text) => {
  expect(redactKeyValueSecrets(text)).toBe(text);
  expect(redactKnownSecrets(text)).toBe(text);
});

test.each([
  [`MODEL_API_KEY=abc run --db-password "a b" -v`, "MODEL_API_KEY=[REDACTED] run --db-password=[REDACTED] -v"],
  ['curl -H "Authorization: Bearer abc" x', 'curl -H "Authorization: [REDACTED]" x'],
  ["curl -H 'Authorization: Basic a b' x; ls", "curl -H 'Authorization: [REDACTED]' x; ls"],
  [R`curl -d "{\"token\": \"a b\", \"n\": 1}" x`, 'curl -d "{"token": [REDACTED], "n": 1}" x'],
  ["TOKEN=abc; curl x?y=$(date) | sh", "TOKEN=[REDACTED]; curl x?y=$(date) | sh"],
  ["for i in 1 2; do API-KEY='a b' ./run $i; done", "for i in 1 2; do API-KEY=[REDACTED] ./run $i; done"],
  ["cat <<END | python3\npassword = hunter2\nEND", "cat <<END | python3\npassword=[REDACTED]\nEND"],
  ["count --max-tokens 5 tokenizer=on author: me", "count --max-tokens 5 tokenizer=on author: me"],
])("a command that is told of has no secret: %s", (command, redacted) => {
  expect(redactCommandSecrets(command)).toBe(redacted);
});

test("a copy of any value is bounded and calls no getter", () => {
  const cyclic: Record<string, unknown> = { list: Array.from({ length: 45 }, (_, index) => index), password: "x" };
  cyclic["self"] = cyclic;
  Object.defineProperty(cyclic, "trap", { enumerable: true, get: () => expect.unreachable() });
  const copy = redactStructuredValue(cyclic, new Set(), createRedactionBudget());
  expect(copy).toMatchObject({ password: "[REDACTED]", self: "[Circular]", trap: "[Accessor omitted]" });
  expect(copy).toHaveProperty("list.40", "[5 more items]");
  const deep = Array.from({ length: 10 }).reduce<unknown>((inner) => ({ inner }), "end");
  expect(formatRedactedInput(deep, createRedactionBudget())).toContain("[Depth limited]");
});

test("values of one digest share their budget", () => {
  const budget = createRedactionBudget();
  const long = "a b ".repeat(1000);
  for (let round = 0; round < 5; round += 1) formatRedactedInput({ long }, budget);
  expect(formatRedactedInput({ long }, budget)).toContain("budget exceeded");
});

test("an excerpt has exactly its length and says that it was cut", () => {
  const cut = redactAndTruncateText("a b ".repeat(1250));
  expect(cut.text).toHaveLength(600);
  expect(cut).toMatchObject({ text: expect.stringMatching(/… \[truncated\]$/), truncated: true });
  const whole = "a b ".repeat(150);
  expect(redactAndTruncateText(whole)).toEqual({ text: whole, truncated: false });
});
