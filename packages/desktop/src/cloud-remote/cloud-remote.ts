import { readFile, stat } from "node:fs/promises";
import type { CloudStreamFrame } from "@ostrel/protocol/bridge";
import { isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { type EngineAddress, engineAuthorization } from "../util/http";
import { CloudRemoteError, engineUnavailable, invalidOperation } from "./cloud-error";
import { type CloudRestRequest, type RemoteOperation, remoteOperation } from "./remote-operation";
import { type CloudCredentials, isServiceAddress, requestRemote } from "./remote-request";
import { streamRemote } from "./remote-stream";

const PAIRING_TIMEOUT_MS = 12_000;
const SUBSCRIPTION_ID = /^[A-Za-z0-9_-]{1,100}$/;
const FINAL_STATUSES: readonly unknown[] = ["ready", "failed", "cancelled"];

/** The engine as the host knows it now. */
interface CloudEngineState {
  readonly owned: boolean;
  readonly ready: boolean;
  readonly url: string | null;
  readonly password: string | undefined;
}

export interface CloudRemoteParts {
  readonly state: () => CloudEngineState;
  /** Both files are the engine's. They are found anew for each read: another engine may have another home. */
  readonly credentialFile: () => string;
  readonly maasFile: () => string;
  readonly openExternal: (url: string) => Promise<void>;
}

interface Stream {
  readonly owner: number;
  readonly subscription: string;
  readonly controller: AbortController;
  readonly send: (frame: CloudStreamFrame) => void;
}

interface Pairing {
  readonly credentials: CloudCredentials;
  readonly engine: EngineAddress;
  /** True while window, workspace and engine are those for which the pairing was proven. */
  readonly valid: () => boolean;
}

const changed = (message: string) => new CloudRemoteError("changed", message);
const pairing = (message: string) => new CloudRemoteError("pairing", message);
const accountChanged = () => pairing("云端账号已变化，正在重新连接");

/**
 * The only way to the cloud task service. Each operation proves anew that the host's own engine is paired with the
 * account whose credentials lie in the user's home. Those never leave the host.
 */
export function createCloudRemoteService(parts: CloudRemoteParts) {
  const active = new Set<string>();
  const streams = new Map<string, Stream>();

  async function authorize(directory: string, isCurrent: () => boolean): Promise<Pairing> {
    const { owned, ready, url, password } = parts.state();
    if (!owned || !ready || url === null || !isCurrent()) throw engineUnavailable();
    const response = await fetch(`${url}/cloud/status`, {
      // The route takes the directory encoded, whatever its characters.
      headers: { ...engineAuthorization(password), "x-orvane-directory": encodeURIComponent(directory) },
      redirect: "error",
      signal: AbortSignal.timeout(PAIRING_TIMEOUT_MS),
    });
    if (response.status >= 500) {
      await response.body?.cancel();
      throw new CloudRemoteError("upstream", "本地引擎暂时不可用", response.status);
    }
    const status: unknown = response.ok ? await response.json() : await response.body?.cancel();
    const user = isPlainRecord(status) && isPlainRecord(status["user"]) ? status["user"]["id"] : undefined;
    if (!isPlainRecord(status) || status["paired"] !== true || status["reachable"] !== true || !user) {
      throw pairing("请先连接当前账号的云端服务");
    }
    const credentials = await readJson(parts.credentialFile());
    if (!isCredentials(credentials) || credentials.url !== status["url"] || credentials.user.id !== user) {
      throw pairing("云端账号已变化，请重新连接");
    }
    const valid = () => {
      const now = parts.state();
      return isCurrent() && now.owned && now.ready && now.url === url && now.password === password;
    };
    if (!valid()) throw changed("工作区或引擎已切换，请重试");
    return { credentials, engine: { url, password }, valid };
  }

  /** Adds the enterprise's models to the request: a task runs on them. */
  async function withModels(operation: CloudRestRequest, { identity }: CloudCredentials): Promise<CloudRestRequest> {
    const config = await readJson(parts.maasFile());
    const { providerId, providerName, baseUrl, apiKey, models } = isPlainRecord(config) ? config : {};
    const texts = [identity, providerId, providerName, baseUrl, apiKey];
    const isUsable = texts.every((text) => typeof text === "string" && text !== "");
    if (!isPlainRecord(config) || !isUsable || config["identity"] !== identity) throw notLoggedIn();
    if (!Array.isArray(models) || models.length === 0) throw notLoggedIn();
    const model = operation.body?.["model"];
    if (isPlainRecord(model)) {
      const { providerID, modelID } = model;
      if (providerID !== providerId) {
        const message = `云端只能使用企业 MaaS 模型（当前选择 ${providerID}/${modelID}）`;
        throw new CloudRemoteError("no_model", message);
      }
      if (!models.some((known) => isPlainRecord(known) && known["id"] === modelID)) {
        throw new CloudRemoteError("no_model", `MaaS 中没有模型 ${modelID}`);
      }
    }
    return { ...operation, body: { ...operation.body, maas: { providerId, providerName, baseUrl, apiKey, models } } };
  }

  /** Opens the task's page signed in. The token stands only in the address that the browser gets. */
  async function openWeb(taskID: string, task: PlainRecord, { credentials, valid }: Pairing) {
    if (!valid()) throw changed("引擎已切换，请重试");
    if (task["id"] !== taskID) throw new CloudRemoteError("unavailable", "无法打开此云端任务");
    const url = URL.canParse(credentials.url) ? new URL(credentials.url) : null;
    if (!url || !isServiceAddress(url) || url.search) throw pairing("云端地址无效，请重新连接");
    url.pathname = `${url.pathname.replace(/\/+$/, "")}/`;
    url.hash = new URLSearchParams({ token: credentials.token, task: taskID }).toString();
    try {
      await parts.openExternal(url.href);
    } catch {
      throw new CloudRemoteError("open", "无法打开浏览器，请重试");
    }
    return { opened: true };
  }

  async function perform(owner: number, input: unknown, isCurrent: () => boolean): Promise<PlainRecord> {
    const { directory, action, taskID, entry = "", request: operation } = remoteOperation(input);
    const key = [owner, taskID, action, entry].join(":");
    if (active.has(key)) throw new CloudRemoteError("busy", "此操作正在进行，请稍候");
    if (action === "trace-stream") throw invalidOperation();
    active.add(key);
    try {
      const proof = await authorize(directory, isCurrent);
      const request = action === "create" ? await withModels(operation, proof.credentials) : operation;
      const reply = await requestRemote(proof.credentials, request);
      if (!isCurrent() || parts.state().password !== proof.engine.password) {
        throw changed("工作区已切换，请刷新任务状态");
      }
      return action === "open-web" ? await openWeb(taskID, reply, proof) : reply;
    } finally {
      active.delete(key);
    }
  }

  /** The account of the credential file, and a stamp that changes with the file. */
  async function snapshot(): Promise<{ stamp: string; identity: string }> {
    const stamp = await credentialStamp();
    const credentials = await readJson(parts.credentialFile());
    if (!isCredentials(credentials)) throw pairing("云端登录已变化，请重新连接");
    if ((await credentialStamp()) !== stamp) throw changed("云端登录正在更新，正在重新连接");
    return { stamp, identity: identityOf(credentials) };
  }

  async function credentialStamp(): Promise<string> {
    const file = parts.credentialFile();
    try {
      const { ino, size, mtimeMs, ctimeMs } = await stat(file);
      return [file, ino, size, mtimeMs, ctimeMs].join(":");
    } catch {
      throw pairing("云端登录已变化，请重新连接");
    }
  }

  async function follow(item: Stream, { directory, taskID, request }: RemoteOperation, isOwner: () => boolean) {
    const { signal } = item.controller;
    const isAlive = () => !signal.aborted;
    const isCurrent = () => isAlive() && isOwner();
    const requireOwner = () => {
      if (!isOwner()) throw changed("工作区或引擎已切换，正在重新连接");
    };
    try {
      requireOwner();
      const { credentials, valid } = await authorize(directory, isCurrent);
      const requireEngine = () => {
        if (!valid()) throw changed("本地引擎已变化，正在重新连接");
      };
      const identity = identityOf(credentials);
      let known = await snapshot();
      if (known.identity !== identity) throw accountChanged();
      await streamRemote(credentials, request, {
        signal,
        // A connection may stand for days: it must not outlive a change of account, token or certificate.
        async onActivity() {
          if (!isAlive()) return;
          requireOwner();
          requireEngine();
          if ((await credentialStamp()) !== known.stamp) {
            const next = await snapshot();
            if (next.identity !== identity) throw accountChanged();
            const renewed = await authorize(directory, isCurrent);
            if (identityOf(renewed.credentials) !== identity) throw accountChanged();
            known = next;
          }
          if (isAlive()) requireEngine();
        },
        async onFrame(frame) {
          if (!isAlive()) return;
          requireOwner();
          requireEngine();
          item.send(frame);
          if (isFinal(frame)) end(streamKey(item.owner, taskID), item);
        },
      });
      if (isAlive()) throw new CloudRemoteError("request", "云端实时连接中断");
    } catch (error) {
      if (isAlive()) end(streamKey(item.owner, taskID), item, lastFrame(error));
    }
  }

  function end(key: string, item: Stream, notification?: CloudStreamFrame): void {
    item.controller.abort();
    if (streams.get(key) === item) streams.delete(key);
    if (!notification) return;
    try {
      item.send(notification);
    } catch {
      // The page is gone.
    }
  }

  function stop(owner: number, subscription?: string, notification?: CloudStreamFrame): void {
    for (const [key, item] of [...streams]) {
      const isMeant = subscription === undefined || item.subscription === subscription;
      if (item.owner === owner && isMeant) end(key, item, notification);
    }
  }

  return {
    perform,
    /** Follows a task for a page until it ends, fails or is stopped. The page reconnects by itself. */
    start(
      owner: number,
      subscription: unknown,
      input: unknown,
      isCurrent: () => boolean,
      send: (frame: CloudStreamFrame) => void,
    ): { readonly subscribed: true } {
      const operation = remoteOperation(isPlainRecord(input) ? { ...input, action: "trace-stream" } : input);
      if (typeof subscription !== "string" || !SUBSCRIPTION_ID.test(subscription)) throw invalidOperation();
      const key = streamKey(owner, operation.taskID);
      const old = streams.get(key);
      if (old) end(key, old);
      const item: Stream = { owner, subscription, controller: new AbortController(), send };
      streams.set(key, item);
      void follow(item, operation, isCurrent);
      return { subscribed: true };
    },
    stop,
    /** The page has gone to another document, or is gone itself. */
    release: (owner: number) => stop(owner, undefined, { event: "connection", connected: false }),
  };
}

const streamKey = (owner: number, taskID: string) => `${owner}:${taskID}`;

function notLoggedIn(): CloudRemoteError {
  return new CloudRemoteError("not_logged_in", "没有可用的企业 MaaS 模型配置，请重新登录账号后再试");
}

/** A missing or broken file reads as nothing. */
async function readJson(file: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(file, "utf8"));
  } catch {
    return undefined;
  }
}

function isCredentials(value: unknown): value is CloudCredentials {
  if (!isPlainRecord(value)) return false;
  const { url, user, token, ca } = value;
  const isAccount = isPlainRecord(user) && typeof user["id"] === "string";
  return typeof url === "string" && isAccount && typeof token === "string" && token !== "" && typeof ca === "string";
}

const identityOf = ({ url, user, token, ca }: CloudCredentials) => JSON.stringify([url, user.id, token, ca]);

function isFinal(frame: CloudStreamFrame): boolean {
  if (frame.event !== "trace" || !isPlainRecord(frame.data)) return false;
  return frame.data["kind"] === "status" && FINAL_STATUSES.includes(frame.data["text"]);
}

/** Tells the page why a stream ended, and whether to come back. */
function lastFrame(error: unknown): CloudStreamFrame {
  if (!(error instanceof CloudRemoteError)) return { event: "connection", connected: false };
  const { code, message, status } = error;
  const ended = { event: "connection", connected: false, message } as const;
  if (status === 404 || status === 410 || code === "frame_too_large") return { ...ended, retry: "stop" };
  return status >= 500 || code === "stream_protocol" ? { ...ended, retry: "backoff" } : ended;
}
