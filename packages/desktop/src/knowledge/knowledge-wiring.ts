import path from "node:path";
import { CHANNELS } from "@ostrel/protocol/bridge";
import type { KnowledgeChange } from "@ostrel/protocol/knowledge";
import type { EngineLaunch } from "../engine/engine-launch";
import type { HostEvents } from "../ipc/host-events";
import type { TrustedSenders } from "../ipc/trusted-senders";

type Operation = (...values: readonly unknown[]) => Promise<unknown>;

/** What the knowledge service may ask of the engine's command-line tool. */
export interface KnowledgeCliView {
  readonly credential: Operation;
  readonly projects: Operation;
  readonly projectAccess: Operation;
  readonly workspaceStatus: Operation;
  readonly browse: Operation;
  readonly publication: Operation;
  readonly connect: Operation;
}

export interface KnowledgeCliBridge extends KnowledgeCliView {
  dispose(): Promise<void>;
  /** For crash and exit paths, where nothing can be awaited. */
  emergencyStopSync(): void;
}

export interface KnowledgeService {
  release(pageId: number): void;
  dispose(): void;
}

interface KnowledgeRequests {
  abort(pageId: number): void;
  release(pageId: number): void;
  dispose(): void;
}

interface CredentialRequests {
  release(pageId: number): void;
  dispose(): void;
}

type KnowledgeWrite = <T>(operation: () => Promise<T>, signal?: AbortSignal) => Promise<T>;

/** The knowledge modules, as far as this wiring makes them. */
export interface KnowledgeModules<Service extends KnowledgeService> {
  createKnowledgeCliBridge(parts: { readonly getLaunch: () => Promise<EngineLaunch> }): KnowledgeCliBridge;
  createKnowledgeGlobalService(parts: {
    readonly cli: KnowledgeCliView;
    /** Folder of the defaults, which the host itself neither reads nor writes. */
    readonly directory: string;
    readonly write: KnowledgeWrite;
    readonly broadcast: (change?: KnowledgeChange) => void;
  }): Service;
  readonly knowledgeRequests: KnowledgeRequests;
  readonly credentialRequests: CredentialRequests;
}

/** One bridge, one service and one order of writes for all windows. */
export function createKnowledgeWiring<Service extends KnowledgeService>(parts: {
  readonly modules: KnowledgeModules<Service>;
  readonly trust: Pick<TrustedSenders, "broadcast">;
  readonly events: Pick<HostEvents, "on">;
  readonly dataFolder: string;
  /** The launch of the engine that this host owns; throws for an adopted one. */
  readonly getLaunch: () => Promise<EngineLaunch>;
}) {
  const { modules, trust, events } = parts;
  const { knowledgeRequests, credentialRequests } = modules;
  let knowledgeCli: KnowledgeCliBridge | null = null;
  let knowledgeStopping = false;
  /** The end of the last write, whatever became of it. */
  let knowledgeWrites: Promise<unknown> = Promise.resolve();

  const getKnowledgeCli = (): KnowledgeCliBridge => {
    if (knowledgeStopping) throw Object.assign(new Error("Knowledge unavailable"), { code: "cancelled" });
    knowledgeCli ??= modules.createKnowledgeCliBridge({ getLaunch: parts.getLaunch });
    return knowledgeCli;
  };

  /** Runs after all earlier writes. A failed one fails its own caller and nobody else. */
  const writeKnowledge: KnowledgeWrite = (operation, signal) => {
    const write = knowledgeWrites.then(() => {
      signal?.throwIfAborted();
      return operation();
    });
    knowledgeWrites = write.catch(() => {}); // its caller has the failure
    return write;
  };

  /** A read sees every write that was asked for before it. */
  const readKnowledge = async <T>(operation: () => Promise<T>): Promise<T> => {
    await knowledgeWrites;
    return operation();
  };

  const broadcastKnowledge = (change: KnowledgeChange = { kind: "configuration" }) =>
    trust.broadcast(CHANNELS.onKnowledgeChanged, change);

  const afterWrites =
    (name: keyof KnowledgeCliView): Operation =>
    (...values) =>
      readKnowledge(() => getKnowledgeCli()[name](...values));

  const knowledgeService = modules.createKnowledgeGlobalService({
    cli: {
      credential: afterWrites("credential"),
      projects: afterWrites("projects"),
      projectAccess: afterWrites("projectAccess"),
      workspaceStatus: afterWrites("workspaceStatus"),
      browse: afterWrites("browse"),
      publication: afterWrites("publication"),
      // Connecting is a write itself: waiting for the chain that holds it would never end.
      connect: async (...values) => getKnowledgeCli().connect(...values),
    },
    directory: path.join(parts.dataFolder, "knowledge"),
    write: writeKnowledge,
    broadcast: broadcastKnowledge,
  });

  events.on("pageReleased", ({ pageId }) => {
    for (const keeper of [knowledgeRequests, credentialRequests, knowledgeService]) keeper.release(pageId);
  });
  events.on("workspaceChanged", ({ pageId, ends }) => {
    if (!ends.includes("knowledge")) return;
    knowledgeRequests.abort(pageId);
    knowledgeService.release(pageId);
  });

  return {
    knowledgeService,
    getKnowledgeCli,
    writeKnowledge,
    readKnowledge,
    broadcastKnowledge,
    hasKnowledgeCli: () => knowledgeCli !== null,
    async stopKnowledgeCli() {
      knowledgeStopping = true;
      credentialRequests.dispose();
      await knowledgeCli?.dispose();
      knowledgeCli = null;
    },
    emergencyStopSync: () => knowledgeCli?.emergencyStopSync(),
    dispose() {
      knowledgeService.dispose();
      knowledgeRequests.dispose();
    },
  };
}
