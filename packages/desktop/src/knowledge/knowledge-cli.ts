import { type ChildProcess, spawn } from "node:child_process";
import { withTimeout } from "@ostrel/protocol/async";
import type { KnowledgeCredentialAction } from "@ostrel/protocol/knowledge";
import { isPlainRecord } from "@ostrel/protocol/records";
import { type EngineLaunch, programArguments } from "../engine/engine-launch";
import type { Environment } from "../util/environment";
import { isAlive, sendSignal, waitForExit } from "../util/process";
import { isKnowledgeReplyCode, KnowledgeError } from "./knowledge-error";

/** Shorter than the pages' own limit, so that they get the reason of a failure. */
const OPERATION_TIMEOUT_MS = 30_000;
/** Longer, since the system asks the user for access to the stored token. */
const AUTHORIZATION_TIMEOUT_MS = 120_000;
const TERMINATE_GRACE_MS = 1_500;
const KILL_GRACE_MS = 1_000;
/** A page list with its excerpts, or one long page. */
const MAX_REPLY_BYTES = 16 * 1024 * 1024;

export interface KnowledgeCall {
  readonly directory: string;
  readonly signal?: AbortSignal | undefined;
}

type KnowledgeBrowse =
  | { readonly action: "documents"; readonly projectId: string }
  | {
      readonly action: "search";
      readonly projectId: string;
      readonly query: string;
      readonly mode: string;
      readonly revision?: string | undefined;
    }
  | {
      readonly action: "read";
      readonly projectId: string;
      readonly path: string;
      readonly revision?: string | undefined;
    };

/** The operations of the engine's `knowledge` command. Their callers have to check the answers. */
export interface KnowledgeCliView {
  credential(
    action: KnowledgeCredentialAction,
    given: { readonly token?: string | undefined },
    call: KnowledgeCall,
  ): Promise<unknown>;
  projects(call: KnowledgeCall): Promise<unknown>;
  projectAccess(projectId: string, call: KnowledgeCall): Promise<unknown>;
  workspaceStatus(call: KnowledgeCall): Promise<unknown>;
  browse(request: KnowledgeBrowse, call: KnowledgeCall): Promise<unknown>;
  publication(action: "status" | "recover", projectId: string, call: KnowledgeCall): Promise<unknown>;
  connect(projectId: string, call: KnowledgeCall): Promise<unknown>;
}

export interface KnowledgeCliBridge extends KnowledgeCliView {
  /** Throws while a process that was told to stop still runs. */
  assertCancellationConfirmed(): void;
  dispose(): Promise<void>;
  /** For crash and exit paths, where nothing can be awaited. */
  emergencyStopSync(): void;
}

interface Request extends KnowledgeCall {
  readonly op: string;
  readonly fields?: Readonly<Record<string, unknown>>;
  /** The operation changes something: stopped half-way, it may have taken effect or not. */
  readonly writes?: boolean;
  readonly timeoutMs?: number;
}

function parseReply(output: string, writes: boolean): unknown {
  let reply: unknown;
  try {
    reply = JSON.parse(output);
  } catch {
    // An engine without this command prints its usage.
    throw writes
      ? new KnowledgeError("invalid_response", "The engine gave no answer", { uncertain: true })
      : new KnowledgeError("unsupported", "The engine has no knowledge command");
  }
  if (isPlainRecord(reply) && reply["ok"] === true) return reply["result"];
  const error = isPlainRecord(reply) && reply["ok"] === false ? reply["error"] : undefined;
  if (!isPlainRecord(error)) {
    throw new KnowledgeError("invalid_response", "The engine's answer has another form", { uncertain: writes });
  }
  const { code, uncertain } = error;
  throw new KnowledgeError(isKnowledgeReplyCode(code) ? code : "request_failed", "The engine refused", {
    uncertain: writes && uncertain === true,
  });
}

/**
 * Runs the engine's command-line tool, once for each operation. The request goes in through the standard input: a token
 * stands neither in arguments nor in the environment, where other programs could read it.
 */
export function createKnowledgeCliBridge(parts: {
  readonly env: Environment;
  readonly getLaunch: () => Promise<EngineLaunch>;
}): KnowledgeCliBridge {
  const running = new Set<ChildProcess>();
  const stopped = new Set<ChildProcess>();
  const disposal = new AbortController();

  const start = (launch: EngineLaunch): ChildProcess => {
    const child = spawn(launch.cmd, [...programArguments(launch), "knowledge"], {
      cwd: launch.cwd,
      env: parts.env,
      stdio: ["pipe", "pipe", "ignore"],
      windowsHide: true,
    });
    running.add(child);
    const ended = () => {
      running.delete(child);
      stopped.delete(child);
    };
    child.once("exit", ended);
    child.once("error", () => {
      if (!isAlive(child)) ended();
    });
    return child;
  };

  const stop = async (child: ChildProcess) => {
    if (!isAlive(child)) return;
    stopped.add(child);
    sendSignal(child, "SIGTERM");
    if (await waitForExit(child, TERMINATE_GRACE_MS)) return;
    sendSignal(child, "SIGKILL");
    await waitForExit(child, KILL_GRACE_MS);
  };

  /** The child's whole output, or its failure to start. */
  const outputOf = (child: ChildProcess, input: string): Promise<string> =>
    new Promise((resolve, reject) => {
      const chunks: Buffer[] = [];
      let length = 0;
      child.stdout?.on("data", (chunk: Buffer) => {
        length += chunk.length;
        if (length <= MAX_REPLY_BYTES) chunks.push(chunk);
        else reject(new KnowledgeError("invalid_response", "The engine's answer is too long"));
      });
      child.once("error", () => reject(new KnowledgeError("request_failed", "The engine's command didn't start")));
      child.once("close", () => resolve(Buffer.concat(chunks).toString("utf8")));
      child.stdin?.on("error", () => {}); // it ended without reading: its output tells why
      child.stdin?.end(input);
    });

  const run = async (request: Request): Promise<unknown> => {
    const { op, directory, fields, writes = false, timeoutMs = OPERATION_TIMEOUT_MS } = request;
    const cancelled = (uncertain: boolean) => new KnowledgeError("cancelled", "Cancelled", { uncertain });
    const signal = request.signal ? AbortSignal.any([request.signal, disposal.signal]) : disposal.signal;
    if (signal.aborted) throw cancelled(false);
    const launch = await parts.getLaunch();
    if (signal.aborted) throw cancelled(false);

    const child = start(launch);
    try {
      const output = await withTimeout(() => outputOf(child, JSON.stringify({ op, directory, ...fields })), {
        timeoutMs,
        signal,
        reason: () => new KnowledgeError("timeout", "The engine took too long", { uncertain: writes }),
      });
      return parseReply(output, writes);
    } catch (error) {
      await stop(child);
      throw signal.aborted ? cancelled(writes) : error;
    }
  };

  return {
    credential: (action, { token }, call) =>
      run({
        ...call,
        op: "credential",
        fields: { action, ...(token !== undefined && { token }) },
        writes: action === "save" || action === "delete",
        ...(action === "authorize" && { timeoutMs: AUTHORIZATION_TIMEOUT_MS }),
      }),
    projects: (call) => run({ ...call, op: "projects" }),
    projectAccess: (projectId, call) => run({ ...call, op: "projectAccess", fields: { projectId } }),
    workspaceStatus: (call) => run({ ...call, op: "workspaceStatus" }),
    browse: (request, call) => run({ ...call, op: "browse", fields: { ...request } }),
    publication: (action, projectId, call) =>
      run({ ...call, op: "publication", fields: { action, projectId }, writes: action === "recover" }),
    connect: (projectId, call) => run({ ...call, op: "connect", fields: { projectId }, writes: true }),

    assertCancellationConfirmed() {
      if (stopped.size > 0) {
        throw new KnowledgeError("credential_cancel_unconfirmed", "A cancelled operation hasn't ended yet");
      }
    },
    async dispose() {
      disposal.abort();
      await Promise.all([...running].map(stop));
    },
    emergencyStopSync() {
      for (const child of running) sendSignal(child, "SIGKILL");
    },
  };
}
