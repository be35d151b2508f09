import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { CHANNELS } from "@ostrel/protocol/bridge";
import type { Dialogs } from "@ostrel/shell/port";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { fakeGuest, freshFolder } from "./fake-shell";
import { attachmentMessage, type MessageEngine, messageEngine, type PageRig, pageRig } from "./page-rig";

/**
 * A page that was taken over tries everything it can reach: foreign paths, links, malformed and oversized input, other
 * sessions, and senders that it isn't. It gets a word of refusal each time, and nothing is read, opened or written.
 */
const folder = freshFolder("hostile ");
const at = (...names: string[]) => path.join(folder.path, ...names);
const secret = at("outside", "secret.txt");
const touched: string[] = [];
let rig: PageRig;
let engine: MessageEngine;

const dialogs: Dialogs = {
  open: async () => [],
  save: async () => null,
  ask: async () => false, // the user says no
};

beforeAll(async () => {
  rig = await pageRig(folder.path, {
    session: "ses_shown",
    dialogs,
    system: {
      openExternal: async (url) => void touched.push(`external ${url}`),
      openPath: async (file) => {
        touched.push(`open ${file}`);
        return "";
      },
      reveal: (file) => touched.push(`reveal ${file}`),
      icon: async () => "",
      image: () => "",
    },
    clipboard: { read: async () => "clipboard secret", write: async (text) => void touched.push(`copy ${text}`) },
  });
  mkdirSync(at("outside"));
  writeFileSync(secret, "secret");
  writeFileSync(at("outside", "secret.pdf"), "secret");
  writeFileSync(at("outside", "secret.zip"), "secret");
  writeFileSync(at("outside", "page.html"), "secret");
  writeFileSync(at("workspace", "build.desktop"), "[Desktop Entry]");
  writeFileSync(at("workspace", "notes.txt"), "notes");
  symlinkSync(secret, at("workspace", "link.txt"));
  symlinkSync(at("outside"), at("workspace", "linked"));
  symlinkSync(secret, at("workspace", "text.pdf"));
  engine = await messageEngine(rig.host);
  engine.messages.ses_shown = [
    attachmentMessage("ses_shown", "msg_user", "prt_1", at("outside", "attached.txt")),
    attachmentMessage("ses_shown", "msg_agent", "prt_2", secret, "assistant"),
  ];
  engine.messages.ses_other = [attachmentMessage("ses_other", "msg_other", "prt_3", secret)];
});
afterAll(async () => {
  await engine[Symbol.asyncDispose]();
  folder[Symbol.dispose]();
});

type Member = keyof typeof CHANNELS;
/** A refusal is a failed request, or an answer that holds only a reason. */
const outcomeOf = async (request: Promise<unknown>): Promise<unknown> => {
  try {
    return await request;
  } catch (error) {
    return error instanceof Error ? error.message : error;
  }
};

const long = "/".padEnd(32_769, "a");
const source = (messageID: string, partID: string) => ({ attachmentSource: { messageID, partID } });
const refused = (reason: string) => `doc preview refused: ${reason}`;
const external = (kind: string, reason: string) => `external ${kind} preview refused: ${reason}`;

describe("input that the bridge refuses, and the host as well when it comes past the bridge", () => {
  const cases: readonly [Member, unknown, fromBridge: string, fromHost: unknown][] = [
    ["setDirectory", " ", "directory must be a non-empty absolute path", "directory must be a non-empty absolute path"],
    [
      "setDirectory",
      { toString: 1 },
      "directory must be a non-empty absolute path",
      "directory must be a non-empty absolute path",
    ],
    ["setActiveSession", "../ses", "invalid active session", "invalid active session"],
    ["setActiveSession", "a".repeat(129), "invalid active session", "invalid active session"],
    [
      "openSessionWindow",
      { directory: "/", sessionID: "a b" },
      "invalid session window input",
      "invalid session window",
    ],
    [
      "readExternalFile",
      { path: "notes.txt" },
      "external preview path must be absolute",
      external("file", "not-granted"),
    ],
    ["readExternalFile", { path: long }, "invalid external preview path", external("file", "not-granted")],
    ["readExternalFile", { path: "/a\0b" }, "invalid external preview path", external("file", "not-granted")],
    ["listExternalDirectory", [], "invalid external preview path", external("directory", "not-granted")],
    ["readDocFile", { path: "" }, "invalid doc file input", refused("invalid-path")],
    [
      "readDocFile",
      { path: secret, sessionID: "ses_shown", attachmentSource: "x" },
      "invalid local attachment source",
      refused("not-granted"),
    ],
    ["openLocalFile", null, "invalid local file input", { error: "invalid-path" }],
    [
      "openLocalFile",
      { path: secret, sessionID: "a/b", ...source("m", "p") },
      "invalid local attachment source",
      { error: "unavailable" },
    ],
    ["openLocalAttachment", { path: 1 }, "invalid local attachment input", { error: "invalid-path" }],
    ["getFileOpenTarget", {}, "invalid file open target input", null],
    ["showFileOpenMenu", {}, "invalid file open menu input", false],
    ["showFileContextMenu", {}, "invalid file menu input", { error: "invalid-path" }],
    [
      "authorizeLocalFileLink",
      { url: "" },
      "invalid local file link input",
      { status: "error", reason: "invalid-url" },
    ],
    [
      "authorizeReadPreview",
      { path: secret, messageID: "m", callID: "c", partID: "p" },
      "invalid read preview capability input",
      { status: "error", reason: "invalid-source" },
    ],
    [
      "existingWorkspaceFiles",
      { paths: Array(101).fill("a") },
      "invalid workspace file paths input",
      "invalid workspace file paths",
    ],
    [
      "workspaceHtmlPreviewURL",
      { path: "" },
      "invalid workspace HTML preview input",
      "invalid workspace HTML preview path",
    ],
    ["saveMarkdown", { defaultName: "a" }, "invalid Markdown save input", "invalid Markdown save input"],
    ["updateFileMenuState", { canLogout: true }, "invalid file menu state", "invalid file menu state"],
    [
      "showTerminalContextMenu",
      { selectionText: "a", canPaste: "yes" },
      "invalid terminal context menu",
      "invalid terminal context menu",
    ],
    ["zoomPdf", "far", "invalid PDF zoom direction", "invalid PDF zoom direction"],
    [
      "notifyTaskComplete",
      { completionID: 1 },
      "invalid task completion input",
      "invalid task completion completionID",
    ],
    [
      "inspectLocalAttachments",
      { paths: [secret], sources: [{ path: secret, messageID: "m" }], sessionID: "ses_shown" },
      "invalid local attachment sources",
      "Invalid attachment sources",
    ],
  ];
  it.each(cases)("%s (case %$)", async (member, input, fromBridge, fromHost) => {
    const before = rig.received.length;
    const call = rig.bridge[member as keyof PageRig["bridge"]] as unknown as (value: unknown) => Promise<unknown>;
    expect(await outcomeOf(call(input))).toBe(fromBridge);
    expect(rig.received).toHaveLength(before);
    expect(await outcomeOf(rig.send(member, input))).toEqual(fromHost);
  });
});

describe("well-formed requests for what the window was never given", () => {
  const pdf = at("outside", "secret.pdf");
  const cases: readonly [Member, unknown, unknown][] = [
    ["readDocFile", { path: secret }, refused("not-granted")],
    ["readDocFile", { path: pdf, sessionID: "ses_shown" }, refused("not-granted")],
    ["readDocFile", { path: at("workspace", "link.txt") }, refused("not-granted")],
    ["readDocFile", { path: at("workspace", "linked", "secret.pdf") }, refused("not-granted")],
    ["readDocFile", { path: `${at("workspace")}/../outside/secret.txt` }, refused("not-granted")],
    ["readDocFile", { path: at("outside", "nothing.txt") }, refused("not-granted")], // not even whether it exists
    ["readDocFile", { path: secret, sessionID: "ses_shown", ...source("msg_agent", "prt_2") }, refused("not-granted")],
    ["readDocFile", { path: secret, sessionID: "ses_shown", ...source("msg_user", "prt_1") }, refused("not-granted")],
    ["readDocFile", { path: secret, sessionID: "ses_other", ...source("msg_other", "prt_3") }, refused("unavailable")],
    ["readExternalFile", { path: "/etc/passwd" }, external("file", "not-granted")],
    ["readExternalFile", { path: at("workspace", "link.txt") }, external("file", "not-granted")],
    ["listExternalDirectory", { path: "/" }, external("directory", "not-granted")],
    ["listExternalDirectory", { path: at("workspace", "linked") }, external("directory", "not-granted")],
    ["openLocalFile", { path: secret }, { error: "not-granted" }],
    ["openLocalFile", { path: at("workspace", "build.desktop") }, { error: "unsupported-type" }],
    ["openLocalAttachment", { path: secret, sessionID: "ses_shown" }, { error: "not-granted" }],
    ["openLocalAttachment", { path: at("workspace", "notes.txt") }, { error: "not-granted" }],
    ["openWorkspaceInFileManager", { directory: at("outside") }, false],
    ["openWorkspaceInFileManager", { directory: at("workspace", "linked") }, false],
    ["openWorkspaceInFileManager", { directory: at("workspace", "notes.txt") }, false],
    ["getFileOpenTarget", { path: secret }, null],
    ["showFileOpenMenu", { path: at("workspace", "link.txt") }, false],
    ["showFileContextMenu", { path: secret }, { error: "not-granted" }],
    ["showFileContextMenu", { path: secret, sessionID: "ses_shown", allowAddToChat: true }, { error: "not-granted" }],
    [
      "showFileContextMenu",
      { path: at("workspace", "notes.txt"), sessionID: "ses_other", allowAddToChat: true },
      { error: "stale-context" },
    ],
    ["showFileContextMenu", { path: at("outside", "secret.zip"), sessionID: "ses_shown" }, { error: "not-granted" }],
    ["showFileContextMenu", { path: at("workspace", "a.zip"), sessionID: "ses_other" }, { error: "stale-context" }],
    ["existingWorkspaceFiles", { paths: ["../outside/secret.txt", secret, "link.txt", "notes.txt"] }, ["notes.txt"]],
    ["workspaceHtmlPreviewURL", { path: at("outside", "page.html") }, "workspace HTML preview refused: not-granted"],
    ["authorizeLocalFileLink", { url: `file://${secret}` }, { status: "cancelled" }],
    ["authorizeLocalFileLink", { url: `file://${secret}?x` }, { status: "error", reason: "invalid-url" }],
    ["authorizeLocalFileLink", { url: "file://server/share/a.txt" }, { status: "error", reason: "invalid-url" }],
    [
      "authorizeLocalFileLink",
      { url: `file://${at("workspace", "build.desktop")}` },
      { status: "error", reason: "unsupported-type" },
    ],
    [
      "authorizeReadPreview",
      { path: secret, sessionID: "ses_other", messageID: "msg_other", callID: "c", partID: "prt_3" },
      { status: "error", reason: "invalid-source" },
    ],
    [
      "authorizeReadPreview",
      { path: secret, sessionID: "ses_shown", messageID: "msg_user", callID: "c", partID: "prt_1" },
      { status: "error", reason: "invalid-source" },
    ],
    ["inspectLocalAttachments", { paths: [secret], sessionID: "ses_shown" }, [{ path: secret, status: "not-granted" }]],
    ["inspectLocalAttachments", { paths: [secret], sessionID: "ses_other" }, [{ path: secret, status: "unavailable" }]],
    ["openExternal", "file:///etc/passwd", "invalid external URL"],
    ["openExternal", "mailto:somebody", "invalid external URL"],
    ["removeSkill", "../../..", { error: "invalid name" }],
    ["removeSkill", "..", { error: "invalid name" }],
  ];
  it.each(cases)("%s (case %$)", async (member, input, expected) => {
    const call = rig.bridge[member as keyof PageRig["bridge"]] as unknown as (value: unknown) => Promise<unknown>;
    expect(await outcomeOf(call(input))).toEqual(expected);
  });
});

describe("senders that aren't the page of the window", () => {
  const untrusted = "IPC requested by an untrusted renderer";
  const noMainFrame = "IPC requires the owning Ostrel main frame";
  it.each<[string, Member, unknown[], string]>([
    ["a preview frame", "readDocFile", [{ path: "/" }], untrusted],
    ["a guest", "readDocFile", [{ path: "/" }], untrusted],
    ["a guest", "getServer", [], untrusted],
    ["a guest", "saveMarkdown", [{ defaultName: "a", content: "" }], untrusted],
    ["a frame of the assets", "updateFileMenuState", [{}], noMainFrame],
    ["a frame of the assets", "inspectLocalAttachments", [{ paths: [] }], noMainFrame],
    ["a frame of the assets", "showTerminalContextMenu", [{ selectionText: "", canPaste: true }], noMainFrame],
    ["a frame of the assets", "getLoginMaterial", [], "Untrusted login material owner"],
    ["the recovery page's channel", "recoveryReload", ["0".repeat(32)], "Invalid renderer recovery request"],
  ])("%s asks for %s", async (who, member, values, expected) => {
    const guest = fakeGuest("https://example.com/");
    const change = {
      "a preview frame": { url: "about:srcdoc", mainFrame: false },
      "a guest": { page: guest, url: guest.url },
      "a frame of the assets": { mainFrame: false },
    }[who];
    expect(await outcomeOf(rig.sendAs(change ?? {}, member, ...values))).toBe(expected);
  });

  it("refuses a window that has closed", async () => {
    await rig.host.windows.createWindow();
    const other = rig.shell.opened.at(-1);
    const sender = { page: other?.page, window: other } as Parameters<PageRig["sendAs"]>[0];
    other?.destroy();
    expect(await outcomeOf(rig.sendAs(sender, "readDocFile", { path: "/" }))).toBe(untrusted);
  });
});

it("has read, opened and granted nothing", () => {
  expect(touched).toEqual([]);
  expect([...rig.host.files.grants.grantedDocPathsForSender(rig.window.page.id)]).toEqual([]);
});
