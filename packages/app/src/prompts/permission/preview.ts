import type { MessagePart, PermissionRequest, ToolPart } from "@ostrel/protocol/engine";
import {
  asPlainRecord,
  isNonBlankText,
  type PlainRecord,
  sanitizeDisplayName,
  stringOrEmpty,
} from "@ostrel/protocol/records";
import { inLanguage, translate } from "../../i18n/translate";
import { type PartsByMessage, partsOf, toolFields } from "../../thread/models/records";

/** What a permission card shows of what is about to happen. */

export interface SshPreview {
  readonly kind: "ssh";
  readonly target?: string;
  readonly command?: string;
  readonly cwd?: string;
  readonly workdir?: string;
  readonly sshSessionId?: string;
}

interface DiffPreviewLine {
  readonly kind: "meta" | "add" | "del" | "context";
  readonly text: string;
}

export interface DiffPreview {
  readonly kind: "diff";
  readonly file: string;
  readonly lines: readonly DiffPreviewLine[];
  /** Lines that don't show. */
  readonly hidden: number;
  readonly additions: number;
  readonly deletions: number;
}

export type PermissionPreview = SshPreview | DiffPreview;

const PERMISSION_PREVIEW_MAX_LINES = 20;
const SSH_PERMISSIONS: ReadonlySet<string> = new Set(["ssh_connect", "ssh_exec", "ssh_disconnect"]);

function isSshPermission(kind: string): boolean {
  return SSH_PERMISSIONS.has(kind);
}

export function permissionTitle(kind: string): string {
  switch (kind) {
    case "send_message":
      return translate("conversation.peer.permission.send");
    case "list_agents":
      return translate("conversation.peer.permission.list");
    case "ssh_connect":
      return translate("conversation.ssh.permission.connect");
    case "ssh_exec":
      return translate("conversation.ssh.permission.exec");
    case "ssh_disconnect":
      return translate("conversation.ssh.permission.disconnect");
    default:
      return kind;
  }
}

/**
 * Characters that are invisible or change the direction of the text. Not line ends, nor those that join letters or
 * colour an emoji.
 */
const UNSEEN =
  /(?!\t|\r?\n|(?<=[\p{L}\p{M}\p{S}])[\u200c\u200d](?=[\p{L}\p{M}\p{S}])|(?<=[\p{L}\p{N}\p{S}#*])\p{Variation_Selector})([\p{Cc}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}\ufff9-\ufffb])\1*/gu;
/**
 * Long gaps with unusual blanks, which fill whole lines and push the text out of sight. Plain and Chinese ones don't.
 */
const LONG_GAP = /(?<![\p{Zs}\t\u2800])(?=[ \t\u3000]*(?![ \u3000])([\p{Zs}\u2800]))[\p{Zs}\t\u2800]{40,}/gu;
const EMPTY_LINES = /(?<=\n|^)(?:(?:(?!\n)[\s\u2800])*\n){2,}/g;

function numbered(signs: string, sign: string): string {
  const count = signs.length / sign.length;
  const code = sign.codePointAt(0)?.toString(16).toUpperCase().padStart(4, "0");
  return `<U+${code}${count > 1 ? ` × ${count}` : ""}>`;
}

/** Shows a text as it is, but writes out invisible characters, and gaps that would push the rest out of sight. */
export function shownText(text: string): string {
  return text
    .replace(UNSEEN, numbered)
    .replace(LONG_GAP, numbered)
    .replace(EMPTY_LINES, (lines) => `${translate("approval.emptyLines", { n: lines.split("\n").length - 1 })}\n`);
}

/** What the request is about. A command stands there whole, since the patterns may name only parts of it. */
export function permissionSubject(
  { permission, patterns = [], ...request }: PermissionRequest,
  parts: PartsByMessage,
): string {
  const call = raisingCall(request, parts);
  const isOwnRequest = call === undefined || call.tool === permission;
  const commands = [asPlainRecord(request.metadata)?.["command"], call && toolFields(call).input["command"]];
  const command = isOwnRequest ? commands.find(isNonBlankText) : undefined;
  return shownText(command ?? patterns.join(", "));
}

export interface PermissionSafetyCheck {
  readonly reason: string;
  readonly critical: boolean;
}

export function readPermissionSafetyCheck(metadata: unknown): PermissionSafetyCheck | undefined {
  const check = asPlainRecord(asPlainRecord(metadata)?.["safetyCheck"]);
  const reason = [check?.["reason"], check?.["message"]].find(isNonBlankText);
  if (reason === undefined) return undefined;
  return { reason: shownText(reason), critical: check?.["critical"] === true };
}

/** False for calls that are too dangerous to be allowed for good: the agent must ask each time. */
export function offersAlwaysAllow({ always, metadata }: PermissionRequest): boolean {
  const check = asPlainRecord(asPlainRecord(metadata)?.["safetyCheck"]);
  return Array.isArray(always) && always.length > 0 && check?.["suppressAlwaysAllow"] !== true;
}

/** What "always" would allow from now on: mostly more than the card is about. */
export function alwaysAllowedText({ always }: PermissionRequest): string {
  const whole = inLanguage("此类的所有操作", "anything of this kind");
  const patterns = always.map((pattern) => (pattern === "*" ? whole : shownText(pattern))).join(", ");
  return inLanguage(`以后不再询问：${patterns}`, `Never asks again about: ${patterns}`);
}

export function buildPermissionPreview(request: PermissionRequest): PermissionPreview | undefined {
  const metadata = asPlainRecord(request.metadata) ?? {};
  const read = (key: string) => {
    const value = metadata[key];
    return isNonBlankText(value) ? value : undefined;
  };
  const firstPattern = request.patterns?.find(isNonBlankText)?.trim();
  if (isSshPermission(request.permission)) {
    const fields = Object.entries({
      target: read("target") ?? sshTarget(metadata, read),
      command: read("command") ?? firstPattern,
      cwd: read("cwd"),
      workdir: read("workdir"),
      sshSessionId: read("sshSessionId"),
    });
    const present = fields.flatMap(([name, value]) => (value === undefined ? [] : [[name, shownText(value)]]));
    if (present.length === 0 && !readPermissionSafetyCheck(metadata)) return undefined;
    return { kind: "ssh", ...Object.fromEntries(present) };
  }
  const diff = read("diff");
  return diff === undefined ? undefined : buildDiffPreview(diff, read("filepath") ?? request.patterns?.[0] ?? "");
}

function sshTarget(metadata: PlainRecord, read: (key: string) => string | undefined): string | undefined {
  const host = read("host");
  if (host === undefined) return undefined;
  const user = read("username");
  const { port } = metadata;
  return (user === undefined ? "" : `${user}@`) + host + (Number.isFinite(port) ? `:${port}` : "");
}

const HEADER_LINES = 5;

function buildDiffPreview(diff: string, file: string): DiffPreview {
  const lines = diff.replace(/\r?\n$/, "").split(/\r?\n/);
  const firstHunk = lines.findIndex((line) => line.startsWith("@@"));
  // A removed line that begins with dashes looks like a file header: only what stands above the changes may be dropped.
  const headerEnd = firstHunk === -1 ? 0 : Math.min(firstHunk, HEADER_LINES);
  const shown = lines
    .map((text, index): DiffPreviewLine => ({ kind: diffPreviewLineKind(lines, index), text: shownText(text) }))
    .filter(({ text }, index) => index >= headerEnd || !/^(?:\+\+\+|---|diff )/.test(text));
  const count = (kind: DiffPreviewLine["kind"]) => shown.filter((line) => line.kind === kind).length;
  return {
    kind: "diff",
    file: shownText(file),
    lines: shown.slice(0, PERMISSION_PREVIEW_MAX_LINES),
    hidden: Math.max(0, shown.length - PERMISSION_PREVIEW_MAX_LINES),
    additions: count("add"),
    deletions: count("del"),
  };
}

function diffPreviewLineKind(lines: readonly string[], index: number): DiffPreviewLine["kind"] {
  const line = lines[index] ?? "";
  if (/^(?:@@|diff )/.test(line)) return "meta";
  const isOldHeader = (at: number) => lines[at]?.startsWith("--- ") && lines[at + 1]?.startsWith("+++ ");
  const isHeader = (at: number) => isOldHeader(at) && (lines[at + 2]?.startsWith("@@") ?? true);
  if (isHeader(index) || isHeader(index - 1)) return "meta";
  if (line.startsWith("+")) return "add";
  return line.startsWith("-") ? "del" : "context";
}

// Letters to other conversations

export interface MessagePreview {
  readonly target: string;
  readonly summary: string;
  readonly body: string;
  readonly notify: boolean;
}

/** Nothing when neither the request nor its call says anything. */
export function buildMessagePreview(request: PermissionRequest, parts: PartsByMessage): MessagePreview | undefined {
  if (request.permission !== "send_message") return undefined;
  const metadata = asPlainRecord(request.metadata);
  const call = raisingCall(request, parts);
  const input = call && toolFields(call).input;
  const patterns = (request.patterns ?? []).join(", ");
  if (!metadata && !input && patterns === "") return undefined;
  const pick = (key: string) => (metadata && key in metadata ? metadata[key] : input?.[key]);
  return {
    target: shownText(sanitizeDisplayName(pick("to")) || patterns || translate("conversation.peer.other")),
    summary: shownText(stringOrEmpty(pick("summary"))),
    body: shownText(stringOrEmpty(metadata?.["message"]) || stringOrEmpty(input?.["message"])),
    notify: metadata?.["notify_when_idle"] === true || input?.["notify_when_idle"] === true,
  };
}

function raisingCall(
  { tool, sessionID }: Pick<PermissionRequest, "tool" | "sessionID">,
  parts: PartsByMessage,
): ToolPart | undefined {
  if (!tool) return undefined;
  const isCall = (part: MessagePart): part is ToolPart =>
    part.type === "tool" &&
    part.messageID === tool.messageID &&
    part.callID === tool.callID &&
    (part.sessionID === undefined || part.sessionID === sessionID);
  return partsOf(parts, tool.messageID).find(isCall);
}
