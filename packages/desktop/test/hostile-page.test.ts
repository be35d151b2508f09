import { chmodSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { CHANNELS } from "@ostrel/protocol/bridge";
import type { Sender } from "@ostrel/shell/port";
import { chromium } from "playwright-core";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { createChannels } from "../src/main/channels";
import { fakeDesktop } from "./fake-desktop";
import { fakeEngine } from "./fake-engine";
import { type FakeWindow, fakeGuest, freshFolder, senderOf } from "./fake-shell";
import { attachmentMessage, type MessageEngine, messageEngine, type PageRig, pageRig } from "./page-rig";
import { installHost, type RunningHost, runHost, stopHosts } from "./run-host";
import { serveSite } from "./site";

/**
 * A page that was taken over tries everything it can reach: foreign paths, links, malformed and oversized input, other
 * sessions, and senders that it isn't. It gets a word of refusal each time, and nothing is read, opened or written.
 *
 * `host` is the built host with a real page and a real guest. No script there gets past the bridge, so `rig`, the same
 * host on a shell in memory, is sent what a broken browser process could send.
 */
const folder = freshFolder("hostile ");
const at = (...names: string[]) => path.join(folder.path, ...names);
const secret = at("outside", "secret.txt");
const attached = at("outside", "attached.txt");
const desktop = fakeDesktop(folder.path);
const touched: string[] = [];
let host: RunningHost;
let rig: PageRig;
let engine: MessageEngine;
let filesAtFirst: unknown;

const filesOutside = () => readdirSync(at("outside"), { recursive: true });

beforeAll(async () => {
  chmodSync(folder.path, 0o755); // as root, the guests' browser runs as another user
  rig = await pageRig(folder.path, {
    session: "ses_shown",
    dialogs: { open: async () => [], save: async () => null, ask: async () => false },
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
  for (const name of ["secret.txt", "secret.pdf", "secret.zip", "page.html", "attached.txt"]) {
    writeFileSync(at("outside", name), "secret");
  }
  writeFileSync(at("workspace", "build.desktop"), "[Desktop Entry]");
  writeFileSync(at("workspace", "notes.txt"), "notes");
  symlinkSync(secret, at("workspace", "link.txt"));
  symlinkSync(at("outside"), at("workspace", "linked"));
  symlinkSync(at("workspace", "build.desktop"), at("workspace", "harmless.txt"));
  filesAtFirst = filesOutside();
  engine = await messageEngine(rig.host);
  engine.messages.ses_shown = [
    attachmentMessage("ses_shown", "msg_user", "prt_1", attached),
    attachmentMessage("ses_shown", "msg_agent", "prt_2", secret, "assistant"),
  ];
  engine.messages.ses_other = [attachmentMessage("ses_other", "msg_other", "prt_3", secret)];

  const install = await installHost(at("built"), {
    engine: fakeEngine(at("programs"), { listening: `console.log("listening on ${engine.url}");` }),
  });
  host = await runHost(install, { OSTREL_WORKSPACE: rig.workspace, ...desktop.env });
  await fromPage("getServer");
  await fromPage("setActiveSession", "ses_shown");
  await host.shell.answer(false); // the user says no to the one question that comes
});
afterAll(async () => {
  await host?.stop();
  await stopHosts();
  await engine[Symbol.asyncDispose]();
  folder[Symbol.dispose]();
});

type Member = keyof typeof CHANNELS;

/** A refusal is a failed request, or an answer that holds only a reason. One that throws at the call fails the test. */
function fromPage(member: Member, input?: unknown): Promise<unknown> {
  return host.page.evaluate(
    ([name, value]) => Reflect.get(ostrel ?? {}, name)(value).catch((error: Error) => error.message),
    [member, input] as const,
  );
}
const outcomeOf = (request: Promise<unknown>) => request.catch((error: Error) => error.message);

const long = "/".padEnd(32_769, "a");
const source = (messageID: string, partID: string) => ({ attachmentSource: { messageID, partID } });
const tab = { browserID: "a", sessionID: "ses_shown" };
const refused = (reason: string) => `doc preview refused: ${reason}`;
const external = (kind: string, reason: string) => `external ${kind} preview refused: ${reason}`;

describe("input that the bridge refuses, and the host as well when it comes past the bridge", () => {
  const cases: readonly [Member, unknown, fromBridge: string, fromHost?: unknown][] = [
    ["setDirectory", " ", "directory must be a non-empty absolute path"],
    ["setDirectory", { toString: 1 }, "directory must be a non-empty absolute path"],
    ["setActiveSession", "../ses", "invalid active session"],
    ["setActiveSession", "a".repeat(129), "invalid active session"],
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
    ["saveMarkdown", { defaultName: "a" }, "invalid Markdown save input"],
    ["updateFileMenuState", { canLogout: true }, "invalid file menu state"],
    ["showTerminalContextMenu", { selectionText: "a", canPaste: "yes" }, "invalid terminal context menu"],
    ["zoomPdf", "far", "invalid PDF zoom direction"],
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
    [
      "inspectLocalAttachments",
      { paths: [long] },
      "invalid local attachment inspection input",
      [{ path: long, status: "unavailable" }],
    ],
    [
      "showTerminalContextMenu",
      { selectionText: "a".repeat(2_097_153), canPaste: true },
      "invalid terminal context menu",
    ],
    ["openWorkspaceInFileManager", { directory: "" }, "invalid workspace directory", false],
    ["workspaceDirectoryStatus", { directory: 1 }, "invalid workspace directory", "missing"],
    [
      "setLoginMaterial",
      { version: 1, documentEpoch: "1", generation: 0, active: true },
      "Invalid login material payload",
      "Invalid login material request",
    ],
    ["browserRegisterGuest", { ...tab, guestID: 2 ** 31 }, "invalid browser guest registration"],
    ["browserUnregisterGuest", { ...tab, guestID: 1, more: 1 }, "invalid browser guest unregistration"],
    ["browserSetGuestActive", { browserID: "a", active: "yes" }, "invalid browser guest active state"],
    ["browserUse", { browserID: "a", action: "evaluate" }, "invalid browser action"],
    ["browserUse", { browserID: "a", action: "navigate", url: "a".repeat(4_097) }, "invalid browser URL"],
    ["browserUse", { browserID: "a", action: "type", text: "a".repeat(8_193) }, "invalid browser input text"],
    ["browserAnnotate", { browserID: "a", url: "", x: -1, y: 0 }, "invalid browser annotation"],
    ["browserZoom", { browserID: "a", url: "", factor: 3.01 }, "invalid browser zoom"],
  ];
  it.each(cases)("%s (case %$)", async (member, input, fromBridge, ...fromHost) => {
    expect(await fromPage(member, input)).toBe(fromBridge);
    expect(await outcomeOf(rig.send(member, input))).toEqual(fromHost.length > 0 ? fromHost[0] : fromBridge);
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
    ["readDocFile", { path: at("outside", "nothing.txt") }, refused("not-granted")], // nor whether a file exists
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
    ["removeSkill", at("outside"), { error: "invalid name" }],
    ["saveMarkdown", { defaultName: "a".repeat(513), content: "" }, "Markdown export is too large"],
    ["openLocalFile", { path: at("workspace", "harmless.txt") }, { error: "unsupported-type" }],
    [
      "openLocalAttachment",
      { path: secret, sessionID: "ses_other", ...source("msg_other", "prt_3") },
      { error: "unavailable" },
    ],
    [
      "showFileContextMenu",
      { path: secret, sessionID: "ses_shown", ...source("msg_user", "prt_1") },
      { error: "not-granted" },
    ],
    [
      "workspaceHtmlPreviewURL",
      { path: at("workspace", "linked", "page.html") },
      "workspace HTML preview refused: not-granted",
    ],
    ["resolveLocalDocFile", pdf, null], // only a file that the user dropped has a path
    ["resolveLocalAttachment", { path: at("outside"), name: at("outside") }, null],
    ["setDirectory", "outside", "directory must be a non-empty absolute path"],
    ["openSessionWindow", { directory: "outside", sessionID: "a" }, "directory must be a non-empty absolute path"],
    [
      "notifyTaskComplete",
      { completionID: "1", directory: ".", sessionID: "a", title: "" },
      "directory must be a non-empty absolute path",
    ],
    ["memorySupport", { directory: at("outside") }, "Memory workspace is no longer current"],
    [
      "setLoginMaterial",
      { version: 1, documentEpoch: "999", generation: 1, active: true },
      "Invalid login material epoch",
    ],
    ["browserRegisterGuest", { ...tab, sessionID: "ses_other", guestID: 1 }, "browser guest session is not active"],
    ["browserRegisterGuest", { ...tab, guestID: 1 }, "browser guest is not attached"], // the window's own page
    ["browserSetGuestActive", { browserID: "a", active: true }, "browser guest session is not active"],
    ["browserUse", { browserID: "a", action: "screenshot" }, "browser guest session is not active"],
    ["browserAnnotate", { browserID: "a", url: "", x: 0, y: 0 }, "browser annotation session is not active"],
  ];
  it.each(cases)("%s (case %$)", async (member, input, expected) => {
    expect(await fromPage(member, input)).toEqual(expected);
  });

  it("starts no program that the page has called its workspace", async () => {
    await fromPage("setDirectory", at("workspace", "build.desktop"));
    expect(await fromPage("openWorkspaceDirectory")).toBe(false);
    await fromPage("setDirectory", rig.workspace);
  });
});

describe("senders that aren't the page of the window", () => {
  const untrusted = "IPC requested by an untrusted renderer";
  const noMainFrame = "IPC requires the owning Ostrel main frame";
  /** The refusals of channels whose handlers check the sender themselves. */
  const ownWords: Readonly<Record<string, unknown>> = {
    [CHANNELS.recoveryReload]: "Invalid renderer recovery request",
    [CHANNELS.getLoginMaterial]: "Untrusted login material owner",
    [CHANNELS.setLoginMaterial]: "Untrusted login material owner",
    [CHANNELS.cancelCloudTaskStream]: undefined, // a page can end its own streams only
  };

  async function otherWindow(change: (window: FakeWindow) => unknown): Promise<Sender> {
    await rig.host.windows.createWindow();
    const window = rig.shell.opened.at(-1) as FakeWindow;
    await change(window);
    return senderOf(window);
  }

  it.each<[string, () => Sender | Promise<Sender>]>([
    ["a guest", () => senderOf(rig.window, { page: fakeGuest("https://example.com/"), url: "https://example.com/" })],
    ["a preview frame", () => senderOf(rig.window, { url: "about:srcdoc", mainFrame: false })],
    ["a file beside the assets", () => senderOf(rig.window, { url: `file://${at("outside", "page.html")}` })],
    ["the recovery page", () => otherWindow(({ page }) => page.load("data:text/html,"))],
    ["a window that has closed", () => otherWindow((window) => window.destroy())],
  ])("%s is refused on every channel", async (_who, senderFor) => {
    const sender = await senderFor();
    const input = { path: secret, directory: at("outside"), sessionID: "ses_other" };
    for (const { channel, gate } of createChannels(rig.host)) {
      if (gate === "message") rig.shell.post(sender, channel);
      else {
        const outcome = await outcomeOf(rig.shell.invokeAs(sender, channel, input));
        expect({ channel, outcome }).toEqual({ channel, outcome: channel in ownWords ? ownWords[channel] : untrusted });
      }
    }
  });

  it.each<[Member, unknown, string]>([
    ["updateFileMenuState", {}, noMainFrame],
    ["inspectLocalAttachments", { paths: [] }, noMainFrame],
    ["readDocFile", { path: attached, sessionID: "ses_shown", ...source("msg_user", "prt_1") }, noMainFrame],
    ["showFileContextMenu", { path: secret, sessionID: "ses_shown", allowAddToChat: true }, noMainFrame],
    ["showTerminalContextMenu", { selectionText: "", canPaste: true }, noMainFrame],
    ["openAbout", undefined, noMainFrame],
    ["getLoginMaterial", undefined, "Untrusted login material owner"],
  ])("an inner frame and a former document get no %s", async (member, input, expected) => {
    expect(await outcomeOf(rig.sendAs({ mainFrame: false }, member, input))).toBe(expected);
    expect(await outcomeOf(rig.sendAs({ current: false }, member, input))).toBe(expected);
  });
});

describe("a window that moves on while the engine is asked", () => {
  const exact = { path: attached, sessionID: "ses_shown", ...source("msg_user", "prt_1") };
  const receipt = { path: attached, sessionID: "ses_shown", messageID: "msg_user", callID: "c", partID: "prt_1" };

  it.each<[Member, unknown, unknown]>([
    ["readDocFile", exact, refused("unavailable")],
    ["openLocalFile", exact, { error: "unavailable" }],
    ["openLocalAttachment", exact, { error: "unavailable" }],
    ["getFileOpenTarget", exact, null],
    ["showFileOpenMenu", exact, false],
    ["showFileContextMenu", exact, { error: "unavailable" }],
    ["authorizeReadPreview", receipt, { status: "error", reason: "stale" }],
    [
      "inspectLocalAttachments",
      { paths: [attached], sessionID: "ses_shown" },
      [{ path: attached, status: "unavailable" }],
    ],
  ])("gets nothing from %s", async (member, input, expected) => {
    let release = () => {};
    engine.wait = new Promise((resolve) => {
      release = resolve;
    });
    engine.asked.length = 0;
    const outcome = fromPage(member, input);
    await expect.poll(() => engine.asked.some((route) => route.startsWith("/session/")), { interval: 5 }).toBe(true);
    await fromPage("setActiveSession", "ses_other");
    await fromPage("setActiveSession", "ses_shown");
    release();
    expect(await outcome).toEqual(expected);
  });

  it("reads the same attachment when it stays", async () => {
    expect(await fromPage("readDocFile", exact)).toMatchObject({ base64: btoa("secret") });
  });
});

it("leaves a real guest no way to the host, the disk, the workspace or a device", async () => {
  await using site = await serveSite(() => "<title>Site</title>");
  const address = site.url;
  const preview = Object(await fromPage("workspaceHtmlPreviewURL", { path: at("workspace", "notes.txt") })).url;
  await host.page.evaluate((src) => {
    const guest = document.createElement("shell-guest");
    guest.setAttribute("partition", "persist:ostrel-browser");
    guest.setAttribute("src", src);
    document.body.append(guest);
  }, address);
  const guests = await chromium.connectOverCDP(await host.guestsAddress());
  try {
    const guestPage = () => guests.contexts()[0]?.pages()[0];
    await expect.poll(() => guestPage()?.url()).toBe(address);
    const outcomes = await guestPage()?.evaluate(
      async ({ file, workspaceFile }) => {
        const tried = (attempt: Promise<unknown>) =>
          attempt.then(
            () => "got it",
            () => "refused",
          );
        for (const to of [`view-source:${file}`, "data:text/html,a", "mailto:somebody", file]) {
          window.open(to);
          location.href = to;
        }
        return {
          ways: Object.getOwnPropertyNames(globalThis).filter((name) => /^(ostrel|orvane|shell|require)/i.test(name)),
          nested: customElements.get("shell-guest") !== undefined,
          file: await tried(fetch(file)),
          workspace: await tried(fetch(workspaceFile, { mode: "no-cors" })),
          camera: (await navigator.permissions.query({ name: "camera" })).state,
          film: await tried(navigator.mediaDevices.getUserMedia({ video: true })),
          place: await tried(
            new Promise((resolve, reject) => navigator.geolocation.getCurrentPosition(resolve, reject)),
          ),
          clipboard: await tried(navigator.clipboard.readText()),
        };
      },
      { file: `file://${secret}`, workspaceFile: preview },
    );
    expect(outcomes).toEqual({
      ways: [],
      nested: false,
      file: "refused",
      workspace: "refused",
      camera: "denied",
      film: "refused",
      place: "refused",
      clipboard: "refused",
    });
    expect(
      guests
        .contexts()[0]
        ?.pages()
        .map((page) => page.url()),
    ).toEqual([address]);
  } finally {
    await guests.close();
  }
});

it("has read, opened, written and granted nothing", async () => {
  expect([touched, rig.shell.calls, desktop.opened(), await host.shell.notes()]).toEqual([[], [], [], []]);
  expect(filesOutside()).toEqual(filesAtFirst);
  expect([...rig.host.files.grants.grantedDocPathsForSender(rig.window.page.id)]).toEqual([]);
  for (const name of readdirSync(at("outside"))) {
    expect(await fromPage("readDocFile", { path: at("outside", name) })).toBe(refused("not-granted"));
  }
  // Shows that `desktop.opened` works: a file that may be opened is listed there.
  expect(await fromPage("openLocalFile", { path: at("workspace", "notes.txt") })).toEqual({ opened: true });
  await expect.poll(desktop.opened).toEqual([at("workspace", "notes.txt")]);
});
