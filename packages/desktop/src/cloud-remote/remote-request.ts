import http, { type ClientRequest, type IncomingMessage } from "node:http";
import https from "node:https";
import { isCount, isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { LOOPBACK_HOSTS } from "../util/http";
import { CloudRemoteError } from "./cloud-error";
import type { CloudRestRequest } from "./remote-operation";

const REQUEST_TIMEOUT_MS = 30_000;
const MAX_REPLY_BYTES = 8 * 1024 * 1024;
const MAX_TRACE_BYTES = 64 * 1024 * 1024;

/** The pairing with the cloud service, as the engine keeps it. */
export interface CloudCredentials {
  readonly url: string;
  readonly user: { readonly id: string };
  readonly token: string;
  /** The only authority that the service's certificate may come from; empty: those of the system. */
  readonly ca: string;
  /** The account of the enterprise models. */
  readonly identity?: unknown;
}

/** Names of fields that hold secrets: a page never gets them, wherever they stand. */
const SECRET_KEYS = new Set(["token", "maas", "apiKey", "serverPassword", "proxyToken", "ca", "env", "sealedEnv"]);

export function scrub(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(scrub);
  if (!isPlainRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).flatMap(([key, member]) => (SECRET_KEYS.has(key) ? [] : [[key, scrub(member)]])),
  );
}

/** True for an address that the token may be sent to. */
export function isServiceAddress({ protocol, hostname, username, password, hash }: URL): boolean {
  const isSafe = protocol === "https:" || (protocol === "http:" && LOOPBACK_HOSTS.has(hostname));
  return isSafe && !username && !password && !hash;
}

/**
 * Opens a request with the service's certificate pinned. It follows no redirect. `timeout` is the longest silence
 * before its "timeout" event: given as an option, it also limits connecting.
 */
export function openRemoteRequest(
  credentials: CloudCredentials,
  operation: CloudRestRequest,
  headers: Readonly<Record<string, string>>,
  onResponse: (response: IncomingMessage) => void,
  timeout = REQUEST_TIMEOUT_MS,
): ClientRequest {
  const { url, ca, token } = credentials;
  const text = url.replace(/\/+$/, "") + operation.route;
  if (!URL.canParse(text)) throw new CloudRemoteError("pairing", "请重新连接云端");
  const endpoint = new URL(text);
  const isSecure = endpoint.protocol === "https:";
  if (!isServiceAddress(endpoint) || (isSecure && typeof ca !== "string")) {
    throw new CloudRemoteError("pairing", "云端证书配置无效，请重新连接");
  }
  const options = { method: operation.method, headers: { ...headers, authorization: `Bearer ${token}` }, timeout };
  return isSecure
    ? https.request(endpoint, { ...options, rejectUnauthorized: true, ...(ca && { ca }) }, onResponse)
    : http.request(endpoint, options, onResponse);
}

/** One call of the service. The reply comes without any credential. */
export function requestRemote(
  credentials: CloudCredentials,
  operation: CloudRestRequest,
  { timeoutMs = REQUEST_TIMEOUT_MS }: { readonly timeoutMs?: number } = {},
): Promise<PlainRecord> {
  const maxBytes = operation.responseType === "trace" ? MAX_TRACE_BYTES : MAX_REPLY_BYTES;
  const payload = operation.body && Buffer.from(JSON.stringify(operation.body));
  return new Promise((resolve, reject) => {
    const fail = (message: string) => {
      reject(new CloudRemoteError("request", message));
      request.destroy();
    };
    const unreadable = () => fail("读取云端响应失败，请刷新查看状态");
    const interrupted = () => fail("云端请求超时或连接中断，请刷新查看状态后再操作");
    const receive = (response: IncomingMessage) => {
      const chunks: Buffer[] = [];
      let length = 0;
      response.on("data", (chunk: Buffer) => {
        length += chunk.length;
        if (length > maxBytes) unreadable();
        else chunks.push(chunk);
      });
      response.on("error", unreadable);
      response.on("end", () => {
        try {
          resolve(readReply(operation, response.statusCode ?? 500, Buffer.concat(chunks).toString("utf8")));
        } catch (error) {
          reject(error);
        }
      });
    };
    const headers = payload && { "content-type": "application/json", "content-length": String(payload.length) };
    const request = openRemoteRequest(credentials, operation, headers ?? {}, receive);
    const timer = setTimeout(interrupted, timeoutMs);
    request.on("error", interrupted);
    request.on("close", () => clearTimeout(timer));
    request.end(payload);
  });
}

function readReply({ responseType }: CloudRestRequest, status: number, text: string): PlainRecord {
  if (status < 200 || status > 299) throw refusal(status, parseJson(text));
  if (responseType === "diff") return { diff: text };
  const body = scrub(parseJson(text));
  if (!isPlainRecord(body)) throw new CloudRemoteError("request", "云端返回内容无效，请刷新任务状态");
  return body;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function refusal(status: number, body: unknown): CloudRemoteError {
  const { code, queued, error } = isPlainRecord(body) ? body : {};
  if (status === 401 || status === 403) return new CloudRemoteError("pairing", "云端登录已失效，请重新连接", status);
  if (status === 404) return new CloudRemoteError("not_found", "此云端记录暂不可用", status);
  if (status === 429 && code === "queue_full" && isCount(queued)) {
    return new CloudRemoteError(code, `你有 ${queued} 个任务在排队，等前面的开始后再提交`, status);
  }
  if (status === 503 && code === "cloud_busy" && isCount(queued)) {
    return new CloudRemoteError(code, `云端繁忙，当前有 ${queued} 个任务在排队，请稍后再提交`, status);
  }
  const isExplained = status >= 400 && status <= 499 && typeof error === "string" && error !== "";
  const message = isExplained ? error : `云端操作未完成（HTTP ${status}），请刷新任务状态`;
  return new CloudRemoteError("rejected", message, status);
}
