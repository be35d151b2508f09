import path from "node:path";
import { CHANNELS } from "@ostrel/protocol/bridge";
import type { KnowledgeChange } from "@ostrel/protocol/knowledge";
import type { EngineLaunch } from "../engine/engine-launch";
import type { HostEvents } from "../ipc/host-events";
import type { TrustedSenders } from "../ipc/trusted-senders";
import type { Environment } from "../util/environment";
import { createKnowledgeCliBridge, type KnowledgeCliBridge, type KnowledgeCliView } from "./knowledge-cli";
import { afterCredentialWork, createCredentialRequestRegistry } from "./knowledge-credential-requests";
import { createKnowledgeDefaults } from "./knowledge-defaults";
import { KnowledgeError } from "./knowledge-error";
import { createKnowledgeGlobalService } from "./knowledge-global-service";
import { createKnowledgeRequestRegistry } from "./knowledge-requests";

/** One bridge to the engine's command line, one service and one order of writes for all windows. */
export function createKnowledgeWiring(parts: {
  readonly trust: Pick<TrustedSenders, "broadcast">;
  readonly events: Pick<HostEvents, "on">;
  readonly dataFolder: string;
  readonly env: Environment;
  /** The launch of the engine that this host owns; fails for an adopted one. */
  readonly getLaunch: () => Promise<EngineLaunch>;
  readonly createCli?: typeof createKnowledgeCliBridge;
}) {
  const { trust, events, env, getLaunch, createCli = createKnowledgeCliBridge } = parts;
  const knowledgeRequests = createKnowledgeRequestRegistry();
  const credentialRequests = createCredentialRequestRegistry();
  let knowledgeCli: KnowledgeCliBridge | null = null;
  let knowledgeStopping = false;
  /** The end of the last write, whatever became of it. */
  let knowledgeWrites: Promise<unknown> = Promise.resolve();

  const getKnowledgeCli = (): KnowledgeCliBridge => {
    if (knowledgeStopping) throw new KnowledgeError("cancelled", "Knowledge unavailable");
    knowledgeCli ??= createCli({ env, getLaunch });
    return knowledgeCli;
  };

  /** Runs after all earlier writes. A failed one fails its own caller and nobody else. */
  const writeKnowledge = <T>(operation: () => Promise<T>, signal?: AbortSignal): Promise<T> => {
    const previous = knowledgeWrites;
    const write = afterCredentialWork(previous, operation, signal);
    knowledgeWrites = previous.then(() => write).catch(() => {}); // its caller has the failure
    return write;
  };

  /** A read sees every write that was asked for before it. */
  const readKnowledge = <T>(operation: () => Promise<T>, signal?: AbortSignal): Promise<T> =>
    afterCredentialWork(knowledgeWrites, operation, signal);

  const broadcastKnowledge = (change: KnowledgeChange = { kind: "configuration" }) =>
    trust.broadcast(CHANNELS.onKnowledgeChanged, change);

  const cli: KnowledgeCliView = {
    credential: (...values) => readKnowledge(() => getKnowledgeCli().credential(...values)),
    projects: (...values) => readKnowledge(() => getKnowledgeCli().projects(...values)),
    projectAccess: (...values) => readKnowledge(() => getKnowledgeCli().projectAccess(...values)),
    workspaceStatus: (...values) => readKnowledge(() => getKnowledgeCli().workspaceStatus(...values)),
    browse: (...values) => readKnowledge(() => getKnowledgeCli().browse(...values)),
    publication: (...values) => readKnowledge(() => getKnowledgeCli().publication(...values)),
    // Runs at once: it is part of a write, and would wait for itself in the chain of writes.
    connect: async (...values) => getKnowledgeCli().connect(...values),
  };
  const knowledgeService = createKnowledgeGlobalService({
    cli,
    defaults: createKnowledgeDefaults({ directory: path.join(parts.dataFolder, "knowledge") }),
    write: writeKnowledge,
    broadcast: broadcastKnowledge,
  });

  events.on("pageReleased", ({ pageId, replaced }) => {
    if (replaced) knowledgeRequests.release(pageId);
    // Opening another conversation changes the route: a prompt that is on its way must not be lost to that.
    else knowledgeRequests.cancelSettings(pageId);
    credentialRequests.release(pageId);
    knowledgeService.release(pageId);
  });
  events.on("workspaceChanged", ({ pageId, ends }) => {
    if (!ends.includes("knowledge")) return;
    knowledgeRequests.abort(pageId);
    knowledgeService.release(pageId);
  });

  return {
    knowledgeService,
    knowledgeRequests,
    credentialRequests,
    getKnowledgeCli,
    writeKnowledge,
    readKnowledge,
    broadcastKnowledge,
    hasKnowledgeCli: () => knowledgeCli !== null,
    async stopKnowledgeCli() {
      knowledgeStopping = true;
      credentialRequests.abort();
      await knowledgeCli?.dispose();
      knowledgeCli = null;
    },
    /** Called when an update wasn't installed after all, and the application goes on. */
    resumeKnowledgeCli() {
      knowledgeStopping = false;
    },
    emergencyStopSync: () => knowledgeCli?.emergencyStopSync(),
    dispose() {
      knowledgeService.dispose();
      knowledgeRequests.dispose();
    },
  };
}

export type KnowledgeWiring = ReturnType<typeof createKnowledgeWiring>;
