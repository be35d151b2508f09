import { randomUUID } from "node:crypto";
import {
  KNOWLEDGE_CREDENTIAL_ACTIONS,
  KNOWLEDGE_TOKEN_MAX_LENGTH,
  type KnowledgeCredentialRequest,
  type KnowledgeServiceReply,
} from "@ostrel/protocol/knowledge";
import { hasExactKeys, isPlainRecord, stringOrEmpty } from "@ostrel/protocol/records";
import type { Sender } from "@ostrel/shell/port";
import type { PageRequest } from "../ipc/router";
import type { TrustedSenders } from "../ipc/trusted-senders";
import type { WindowBindings } from "../ipc/window-binding";
import { parseDirectory } from "../util/paths";
import { KnowledgeError, knowledgeReply } from "./knowledge-error";
import { verifyKnowledgeNexilToken } from "./knowledge-token";
import type { KnowledgeWiring } from "./knowledge-wiring";

function credentialRequest(input: unknown): KnowledgeCredentialRequest {
  const refuse = (): never => {
    throw new KnowledgeError("invalid_request", "Invalid credential request");
  };
  if (!isPlainRecord(input) || !hasExactKeys(input, ["action"], ["token", "requestID"])) return refuse();
  const { token, requestID } = input;
  const action = KNOWLEDGE_CREDENTIAL_ACTIONS.find((known) => known === input["action"]);
  if (!action || (requestID !== undefined && typeof requestID !== "string")) return refuse();
  if (token === undefined) return { action, ...(requestID !== undefined && { requestID }) };
  const takesToken = action === "save" || action === "test";
  if (!takesToken || typeof token !== "string" || token.length > KNOWLEDGE_TOKEN_MAX_LENGTH) return refuse();
  return { action, token, ...(requestID !== undefined && { requestID }) };
}

/**
 * The knowledge channels. Each request belongs to its window and the workspace that it had: both are looked at again
 * after every wait, and what comes too late is dropped.
 */
export function createKnowledgeHandlers(parts: {
  readonly wiring: KnowledgeWiring;
  readonly trust: Pick<TrustedSenders, "getTrustedMainRendererWindow">;
  readonly bindings: Pick<WindowBindings, "dirForEvent">;
}) {
  const { wiring, trust, bindings } = parts;
  const { knowledgeRequests, credentialRequests, knowledgeService } = wiring;
  let knowledgeAuthorizing = false;

  const failure = (error: unknown, directory: string): KnowledgeServiceReply => {
    if (!(error instanceof KnowledgeError)) {
      return { ok: false, code: "request", message: "Knowledge 操作失败，请刷新后重试" };
    }
    const { code, message, workspaceCode } = error;
    return { ok: false, code, message, ...(workspaceCode && { workspace: { code: workspaceCode, directory } }) };
  };

  /** Throws once the page or its workspace is no longer the one that asked. */
  const assertCurrent = (sender: Sender, directory: string, signal: AbortSignal) => {
    let isCurrent = !signal.aborted;
    try {
      trust.getTrustedMainRendererWindow(sender);
    } catch {
      isCurrent = false;
    }
    if (!isCurrent || bindings.dirForEvent(sender) !== directory) {
      throw new KnowledgeError("cancelled", "Credential request cancelled");
    }
  };

  const credential = async ({ sender }: PageRequest, input: unknown) => {
    const { action, token, requestID = "" } = credentialRequest(input);
    const directory = bindings.dirForEvent(sender);
    if (action === "authorize" && (knowledgeAuthorizing || requestID === "")) {
      throw new KnowledgeError("invalid_request", "Authorization already active or unsupported");
    }
    if (action === "authorize") knowledgeAuthorizing = true;
    try {
      return await credentialRequests.run(sender.page.id, requestID || randomUUID(), async (signal) => {
        const check = () => assertCurrent(sender, directory, signal);
        const operation = async () => {
          check();
          const cli = wiring.getKnowledgeCli();
          if (action === "save" || action === "delete") await knowledgeService.accountChanging();
          check();
          const result = await cli.credential(action, { token }, { directory, signal });
          // The token has been changed, whether or not the page still waits for the answer.
          if (action === "save") await knowledgeService.accountSaved(result);
          if (action === "delete") await knowledgeService.accountRemoved();
          check();
          return result;
        };
        check();
        const isRead = action === "status" || action === "test";
        return isRead ? wiring.readKnowledge(operation, signal) : wiring.writeKnowledge(operation, signal);
      });
    } finally {
      if (action === "authorize") knowledgeAuthorizing = false;
    }
  };

  /** The operations that need no service: they ask the command line for the window's workspace. */
  const ofWorkspace =
    (operation: "workspaceStatus" | "projects" | "connect") =>
    ({ sender }: PageRequest, input: unknown) =>
      knowledgeReply(async () => {
        const changed = () => new KnowledgeError("invalid_request", "Workspace changed");
        const directory = bindings.dirForEvent(sender);
        if (!isPlainRecord(input)) throw changed();
        const check = () => {
          trust.getTrustedMainRendererWindow(sender);
          if (bindings.dirForEvent(sender) !== directory) throw changed();
        };
        if (parseDirectory(input["expectedDirectory"]) !== directory) throw changed();
        const call = { directory };
        const run = async () => {
          check();
          const cli = wiring.getKnowledgeCli();
          if (operation === "workspaceStatus") return cli.workspaceStatus(call);
          await cli.credential("status", {}, call);
          check();
          return operation === "projects" ? cli.projects(call) : cli.connect(stringOrEmpty(input["projectId"]), call);
        };
        return operation === "connect" ? wiring.writeKnowledge(run) : wiring.readKnowledge(run);
      });

  return {
    /** Handlers of the gate "window" (see `ipc/router.ts`). `knowledge` itself also refuses inner frames. */
    windowHandlers: {
      async knowledge({ sender, window }: PageRequest, input: unknown): Promise<KnowledgeServiceReply> {
        if (!sender.mainFrame || sender.page.id !== window.page.id) {
          throw new Error("Knowledge requires the top-level Ostrel window");
        }
        const owner = sender.page.id;
        const windowDirectory = bindings.dirForEvent(sender);
        let controller: AbortController | undefined;
        try {
          const directory = knowledgeRequests.directory(owner, input, windowDirectory);
          controller = knowledgeRequests.start(owner, input);
          if (!controller) return { ok: false, code: "busy", message: "请等待当前 Knowledge 操作完成" };
          const value = await knowledgeService.request(owner, directory, input, controller.signal);
          if (controller.signal.aborted || bindings.dirForEvent(sender) !== directory) {
            return { ok: false, code: "cancelled", message: "工作区已切换，请重试" };
          }
          return { ok: true, value };
        } catch (error) {
          return failure(error, windowDirectory);
        } finally {
          if (controller) knowledgeRequests.finish(owner, controller);
        }
      },
      cancelKnowledge({ sender }: PageRequest): void {
        knowledgeRequests.cancelSettings(sender.page.id);
        knowledgeService.release(sender.page.id);
      },
    },
    mainFrameHandlers: {
      knowledgeCredential: (request: PageRequest, input: unknown) => knowledgeReply(() => credential(request, input)),
      async knowledgeCredentialCancel({ sender }: PageRequest, input: unknown): Promise<void> {
        if (!isPlainRecord(input) || !hasExactKeys(input, ["requestID"])) return;
        const { requestID } = input;
        if (typeof requestID !== "string") return;
        await credentialRequests.cancel(sender.page.id, requestID);
        // The request may have settled while its process still runs.
        if (wiring.hasKnowledgeCli()) wiring.getKnowledgeCli().assertCancellationConfirmed();
      },
      knowledgeWorkspaceStatus: ofWorkspace("workspaceStatus"),
      knowledgeProjects: ofWorkspace("projects"),
      knowledgeConnect: ofWorkspace("connect"),
      verifyKnowledgeNexilToken: (_request: PageRequest, input: unknown) =>
        verifyKnowledgeNexilToken(input, {
          credential: async (...values) => wiring.getKnowledgeCli().credential(...values),
        }),
    },
  };
}
