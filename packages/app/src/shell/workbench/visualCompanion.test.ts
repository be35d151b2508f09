import { expect, test } from "vitest";
import { parseShellWords } from "./shellWords";
import {
  type CompanionMemory,
  type CompanionSnapshot,
  companionServerUrl,
  companionUrlsOfSession,
  matchCompanionStartCommand,
  nextCompanionUrl,
} from "./visualCompanion";

const SKILL = "/skills/brainstorming";
const SCRIPT = `${SKILL}/scripts/start-server.sh`;

test("only plain commands have words", () => {
  const cases: readonly (readonly [string, string[] | undefined])[] = [
    ["a 'b c' \"d \\\" e\" f\\ g ''", ["a", "b c", 'd " e', "f g", ""]],
    ['"\\n"', ["\\n"]],
    ["a && b", undefined],
    ["a $(b)", undefined],
    ['"$a"', undefined],
    ["a\nb", undefined],
    ["'a", undefined],
    ["a\\", undefined],
  ];
  for (const [text, words] of cases) expect(parseShellWords(text), text).toEqual(words);
});

test("only the skill's own script counts, with options that it knows", () => {
  const start = "bash scripts/start-server.sh --project-dir /w --foreground";
  const cases: readonly (readonly [string, string, string | undefined])[] = [
    [start, SKILL, "/w"],
    [start, "/elsewhere", undefined],
    [`${SCRIPT} --project-dir '/w x'`, "/elsewhere", "/w x"],
    ["/other/scripts/start-server.sh --project-dir /w", SKILL, undefined],
    [`${start} --daemon`, SKILL, undefined],
    [`${start} --project-dir /v`, SKILL, undefined],
    [`${start} --port 80`, SKILL, undefined],
    [`${start} && rm -r /`, SKILL, undefined],
    ["scripts/start-server.sh", SKILL, undefined],
  ];
  for (const [command, directory, project] of cases) {
    expect(matchCompanionStartCommand(command, directory, [SCRIPT]), command).toBe(project);
  }
});

test("an address is a plain page of this computer at the reported port", () => {
  expect(companionServerUrl("http://localhost:5173", 5173)).toBe("http://localhost:5173/");
  for (const [url, port] of [
    ["http://localhost:5173/", 5174],
    ["https://localhost:5173/", 5173],
    ["http://0.0.0.0:5173/", 5173],
    ["http://localhost:5173/app", 5173],
    ["http://user@localhost:5173/", 5173],
    ["http://localhost/", 80],
  ] as const) {
    expect(companionServerUrl(url, port), url).toBeUndefined();
  }
});

function conversation(report: object, workspaceDirectory = "/w"): CompanionSnapshot {
  const key = { sessionID: "ses_1", messageID: "msg_1" };
  const time = { start: 1, end: 2 };
  return {
    sessionID: "ses_1",
    workspaceDirectory,
    visualCompanionScripts: [SCRIPT],
    messages: [{ id: "msg_1", sessionID: "ses_1", role: "assistant", time: { created: 1 } }],
    parts: {
      msg_1: [
        {
          ...key,
          id: "prt_1",
          type: "tool",
          tool: "skill",
          callID: "1",
          state: {
            status: "completed",
            input: { name: "brainstorming" },
            metadata: { name: "brainstorming", dir: SKILL },
            output: "",
            title: "",
            time,
          },
        },
        {
          ...key,
          id: "prt_2",
          type: "tool",
          tool: "bash",
          callID: "2",
          state: {
            status: "completed",
            input: { command: `${SCRIPT} --project-dir '${workspaceDirectory}'`, workdir: "/" },
            metadata: {},
            output: `starting\n${JSON.stringify(report)}\n`,
            title: "",
            time,
          },
        },
      ],
    },
    shells: [],
    shellOutput: {},
  };
}

test("a server counts when it reports folders of this project", () => {
  const report = {
    type: "server-started",
    url: "http://localhost:5173/",
    port: 5173,
    screen_dir: "/w/.superpowers/brainstorm/12-34/content",
    state_dir: "/w/.superpowers/brainstorm/12-34/state",
  };
  expect(companionUrlsOfSession(conversation(report))).toBe('["http://localhost:5173/"]');
  const otherSession = { ...report, state_dir: "/w/.superpowers/brainstorm/12-35/state" };
  expect(companionUrlsOfSession(conversation(otherSession))).toBe("[]");
  expect(companionUrlsOfSession(conversation(report, "/v"))).toBe("[]");
  expect(companionUrlsOfSession({ ...conversation(report), visualCompanionScripts: [] })).toBe("[]");
  const windows = {
    ...report,
    screen_dir: "C:\\W\\.superpowers\\brainstorm\\1-2\\CONTENT",
    state_dir: "c:/w/.superpowers/brainstorm/1-2/state",
  };
  expect(companionUrlsOfSession(conversation(windows, "C:\\w"))).toBe('["http://localhost:5173/"]');
});

test("what was there when the conversation opened isn't opened, what comes later is, once", () => {
  const memory: CompanionMemory = { sessionID: "ses_1", baselined: false, seen: new Set() };
  expect(nextCompanionUrl(memory, ["a"])).toBeUndefined();
  expect(nextCompanionUrl(memory, ["a", "b"])).toBe("b");
  expect(nextCompanionUrl(memory, ["a", "b"])).toBeUndefined();
});
