import { CHANNELS, type ChildRepositoryReply, type CloudReply } from "@ostrel/protocol/bridge";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { Sender } from "@ostrel/shell/port";
import type { HostEvents } from "../ipc/host-events";
import { takeOwnership } from "../ipc/request-origin";
import type { PageRequest } from "../ipc/router";
import type { TrustedSenders } from "../ipc/trusted-senders";
import type { WindowBindings } from "../ipc/window-binding";
import { discoverChildGitRepositories } from "./child-repositories";
import { CloudRemoteError } from "./cloud-error";
import type { createCloudRemoteService } from "./cloud-remote";

const workspaceChanged = { ok: false, code: "changed", message: "工作区已切换，请重新发送" } as const;

/** The channels of cloud tasks. A request belongs to the page, the document and the workspace that made it. */
export function createCloudHandlers(parts: {
  readonly service: ReturnType<typeof createCloudRemoteService>;
  readonly trust: TrustedSenders;
  readonly bindings: WindowBindings;
  readonly events: HostEvents;
}) {
  const { service, trust, bindings, events } = parts;
  events.on("pageReleased", ({ pageId, replaced }) => {
    if (replaced) service.release(pageId);
  });

  const directoryOf = (input: unknown) => (isPlainRecord(input) ? input["directory"] : undefined);

  return {
    /** Handlers of the gate "main-frame" (see `ipc/router.ts`). */
    mainFrame: {
      async cloudTaskOperation({ sender }: PageRequest, input: unknown): Promise<CloudReply> {
        const owner = takeOwnership({ trust, bindings }, sender);
        if (directoryOf(input) !== owner.directory) return workspaceChanged;
        try {
          return { ok: true, value: await service.perform(sender.page.id, input, owner.isCurrent) };
        } catch (error) {
          if (error instanceof CloudRemoteError) return { ok: false, code: error.code, message: error.message };
          return { ok: false, code: "request", message: "云端连接失败，请检查服务后重试" };
        }
      },

      cloudTaskStream({ sender }: PageRequest, input: unknown, subscription: unknown): CloudReply {
        const owner = takeOwnership({ trust, bindings }, sender);
        if (directoryOf(input) !== owner.directory) return workspaceChanged;
        try {
          const value = service.start(sender.page.id, subscription, input, owner.isCurrent, (frame) =>
            sender.page.send(CHANNELS.cloudTaskStreamFrame, subscription, frame),
          );
          return { ok: true, value };
        } catch (error) {
          const code = error instanceof CloudRemoteError ? error.code : "request";
          return { ok: false, code, message: "无法订阅云端实时记录" };
        }
      },

      async listChildGitRepos({ sender }: PageRequest, input: unknown): Promise<ChildRepositoryReply> {
        const owner = takeOwnership({ trust, bindings }, sender);
        if (directoryOf(input) !== owner.directory) return { ok: false, repositories: [] };
        const repositories = await discoverChildGitRepositories(owner.directory);
        return owner.isCurrent() ? { ok: true, repositories } : { ok: false, repositories: [] };
      },
    },

    /** Has no gate and checks the sender itself: an untrusted one is ignored, without an error. */
    cancelCloudTaskStream(sender: Sender, subscription: unknown): void {
      try {
        trust.getTrustedMainRendererWindow(sender);
      } catch {
        return;
      }
      if (typeof subscription === "string") service.stop(sender.page.id, subscription);
    },
  };
}
