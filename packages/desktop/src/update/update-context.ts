import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { rm } from "node:fs/promises";
import { basename } from "node:path";
import { pipeline } from "node:stream/promises";
import { isPlainRecord } from "@ostrel/protocol/records";
import { type EngineAddress, engineFetch, readLimited } from "../util/http";
import { authorizationError } from "./update-errors";

const CONTEXT_TIMEOUT_MS = 25_000;
const MAX_CONTEXT_BYTES = 128 * 1024;
/** A ticket must outlive the request that it is made for. */
const MIN_TICKET_LIFE_MS = 5_000;
const MAX_FILES = 16;

const HASH = /^[a-f0-9]{64}$/;
const VERSION = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-beta\.(0|[1-9]\d*))?$/;
const FILE = /^[A-Za-z0-9][A-Za-z0-9._+-]*$/;

export interface UpdateContextInput {
  readonly platform: string;
  readonly arch: string;
  readonly currentVersion: string;
  readonly allowBeta: boolean;
}

interface CandidateFile {
  readonly path: string;
  readonly sha256: string;
  readonly size: number;
  readonly role?: unknown;
}

export interface UpdateCandidate {
  readonly version: string;
  readonly platform: string;
  readonly arch: string;
  readonly channel: "latest" | "beta";
  readonly releaseId: string;
  readonly feedUrl: string;
  readonly files: readonly CandidateFile[];
}

/** What the engine says about the account's right to updates. Account and ticket never reach a page. */
export interface UpdateContext {
  readonly eligible: boolean;
  /** Fingerprint of the account. */
  readonly account: string;
  readonly candidate?: UpdateCandidate | undefined;
  readonly ticket?: string | undefined;
}

/** A context whose candidate comes from the beta feed: with it goes a ticket. */
export interface BetaContext extends UpdateContext {
  readonly candidate: UpdateCandidate;
  readonly ticket: string;
}

export const isAccountFingerprint = (value: unknown): value is string => typeof value === "string" && HASH.test(value);

export function isBetaContext(context: UpdateContext): context is BetaContext {
  return context.candidate?.channel === "beta" && context.ticket !== undefined;
}

/** Asks the engine of this run. An engine without the route knows no beta updates. */
export async function requestOstrelUpdateContext(
  engine: EngineAddress & { readonly token: string },
  input: UpdateContextInput,
  signal: AbortSignal,
): Promise<unknown> {
  const response = await engineFetch(engine, "/global/ostrel-update/context", {
    method: "POST",
    headers: { "x-orvane-ostrel-update": engine.token },
    body: input,
    signal,
    timeoutMs: CONTEXT_TIMEOUT_MS,
  });
  if (!response.ok) {
    await response.body?.cancel();
    if (response.status === 403 || response.status === 404) return { status: "unavailable", reason: "unsupported" };
    throw new Error("The engine gave no update context");
  }
  return JSON.parse((await readLimited(response, MAX_CONTEXT_BYTES)).toString("utf8"));
}

/** The engine's reply, checked field by field; throws when anything is not as it must be. */
export function validateBetaContext(value: unknown, input: UpdateContextInput, now = Date.now()): UpdateContext {
  const reply = isPlainRecord(value) ? value : {};
  const { account, candidate, eligible, ticket, expiresAt } = reply;
  const isReply =
    reply["status"] === "ready" && reply["schemaVersion"] === 1 && Number.isSafeInteger(reply["revision"]);
  if (!isReply || typeof eligible !== "boolean" || !isAccountFingerprint(account)) throw authorizationError();
  if (candidate === undefined || candidate === null) return { eligible, account };
  if (!isCandidate(candidate, input)) throw authorizationError();
  if (candidate.channel === "latest") return { eligible, account, candidate };
  const isTicket = typeof ticket === "string" && ticket.length >= 1 && ticket.length <= 8_192;
  const isLasting = typeof expiresAt === "number" && Number.isFinite(expiresAt) && expiresAt > now + MIN_TICKET_LIFE_MS;
  if (!input.allowBeta || !eligible || !isTicket || !isLasting) throw authorizationError();
  return { eligible, account, candidate, ticket };
}

function isCandidate(value: unknown, input: UpdateContextInput): value is UpdateCandidate {
  if (!isPlainRecord(value)) return false;
  const { version, platform, arch, channel, releaseId, feedUrl, files } = value;
  return (
    typeof version === "string" &&
    VERSION.test(version) &&
    platform === input.platform &&
    arch === input.arch &&
    (channel === "latest" || channel === "beta") &&
    typeof releaseId === "string" &&
    releaseId.length >= 1 &&
    releaseId.length <= 200 &&
    typeof feedUrl === "string" &&
    isFeedURL(feedUrl, `/${channel}/${channel}${platform === "darwin" ? "-mac" : ""}.yml`) &&
    Array.isArray(files) &&
    files.length >= 1 &&
    files.length <= MAX_FILES &&
    files.every(isCandidateFile)
  );
}

function isFeedURL(text: string, ending: string): boolean {
  if (!URL.canParse(text)) return false;
  const { protocol, username, password, search, hash, pathname } = new URL(text);
  return protocol === "https:" && !username && !password && !search && !hash && pathname.endsWith(ending);
}

function isCandidateFile(value: unknown): value is CandidateFile {
  if (!isPlainRecord(value)) return false;
  const { path, sha256, size } = value;
  return (
    typeof path === "string" &&
    FILE.test(path) &&
    typeof sha256 === "string" &&
    HASH.test(sha256) &&
    typeof size === "number" &&
    Number.isSafeInteger(size) &&
    size > 0
  );
}

/** The folder of the feed file. */
export const feedBase = ({ feedUrl }: UpdateCandidate) => new URL(".", feedUrl).href;

/** The files of a candidate by their addresses. */
export function candidateArtifacts(candidate: UpdateCandidate): Map<string, CandidateFile> {
  const folder = `${feedBase(candidate)}${candidate.version}/${candidate.platform}/${candidate.arch}/`;
  return new Map(candidate.files.map((file) => [`${folder}${file.path}`, file]));
}

/** What the beta feed offers must be exactly what the engine has authorized. */
export function validateInfo(info: unknown, { candidate }: BetaContext): void {
  const { version, packages, files, path } = isPlainRecord(info) ? info : {};
  const base = feedBase(candidate);
  const artifacts = candidateArtifacts(candidate);
  const artifactAt = (url: unknown) => {
    const isAddress = typeof url === "string" && URL.canParse(url, base);
    return isAddress ? artifacts.get(new URL(url, base).href) : undefined;
  };
  const isAuthorized = (entry: unknown) => {
    if (!isPlainRecord(entry)) return false;
    const artifact = artifactAt(entry["url"]);
    const isDownload = artifact !== undefined && artifact.role !== "feed";
    return isDownload && entry["size"] === artifact.size && typeof entry["sha512"] === "string";
  };
  const isValid =
    version === candidate.version &&
    packages === undefined &&
    Array.isArray(files) &&
    files.length > 0 &&
    files.every(isAuthorized) &&
    (path === undefined || artifactAt(path) !== undefined);
  if (!isValid) throw authorizationError();
}

/** The downloaded file must be one that the engine has authorized, to the byte; any other is removed. */
export async function requireAuthorizedFile(info: unknown, { candidate }: BetaContext): Promise<void> {
  const file = isPlainRecord(info) ? info["downloadedFile"] : undefined;
  if (typeof file !== "string") throw authorizationError();
  const downloads = candidate.files.filter(({ role }) => role !== "feed");
  const named = downloads.filter(({ path }) => path === basename(file));
  const hash = createHash("sha256");
  await pipeline(createReadStream(file), hash);
  const sha256 = hash.digest("hex");
  // The updater may keep the file under a name of its own.
  if ((named.length > 0 ? named : downloads).some((each) => each.sha256 === sha256)) return;
  await rm(file, { force: true });
  throw authorizationError();
}
