import type { EngineRestartReply, EngineServerInfo, MemoryFeatureSupport, VersionInfo } from "@ostrel/protocol/bridge";
import { hasExactKeys, isPlainRecord } from "@ostrel/protocol/records";
import type { EngineHost } from "../engine/engine-host";
import { readMemorySupport } from "../engine/memory-support";
import { type Ownership, takeOwnership } from "./request-origin";
import type { PageRequest } from "./router";
import type { TrustedSenders } from "./trusted-senders";
import type { WindowBindings } from "./window-binding";

/** The requests by which a page reaches its engine. */
export interface ServerRecord {
  getServer(request: PageRequest): Promise<EngineServerInfo>;
  getVersion(): VersionInfo;
  memorySupport(request: PageRequest, input: unknown): Promise<MemoryFeatureSupport>;
  restartEngine(): Promise<EngineRestartReply>;
}

export function createServerRecord(parts: {
  readonly engine: EngineHost;
  readonly trust: TrustedSenders;
  readonly bindings: WindowBindings;
  readonly isQuitting: () => boolean;
  /** The engine is the host's own and ready: the built-in browser may check that it is reachable. */
  readonly onServed: () => void;
  readonly versions: { readonly ostrel: string; readonly shell: string };
}): ServerRecord {
  const { engine, trust, bindings, isQuitting } = parts;

  /** To be called after each `await`. Pages that have lost their trust get the window gate's own message. */
  const checkMainFrame = (request: PageRequest, owner: Ownership, message: string) => {
    if (isQuitting()) throw new Error(message);
    owner.check(message);
    if (!request.sender.mainFrame) throw new Error(message);
  };

  return {
    async getServer(request) {
      const owner = takeOwnership({ trust, bindings }, request.sender);
      await engine.ensureEngineReady();
      checkMainFrame(request, owner, "Startup owner is no longer current");
      const { engineUrl, enginePassword, engineOwned, visualCompanionScripts } = engine.state;
      if (engineUrl === null) throw new Error("Engine startup interrupted"); // it died in this very moment
      if (engineOwned) parts.onServed();
      return {
        url: engineUrl,
        ...(enginePassword === undefined ? {} : { password: enginePassword }),
        directory: bindings.dirForEvent(request.sender),
        bootstrapDirectory: bindings.get(request.window.page.id)?.bootstrap ?? false,
        visualCompanionScripts,
      };
    },

    getVersion: () => ({
      ostrel: parts.versions.ostrel,
      engine: engine.state.engineVersion ?? "unknown",
      engineOwned: engine.state.engineOwned,
      engineUrl: engine.state.engineUrl,
      adoptionRefusal: engine.state.adoptionRefusal,
      platform: process.platform,
      arch: process.arch,
      shell: parts.versions.shell,
    }),

    async memorySupport(request, input) {
      const stale = "Memory workspace is no longer current";
      const owner = takeOwnership({ trust, bindings }, request.sender);
      const { engineUrl: url, enginePassword: password } = engine.state;
      const fits = isPlainRecord(input) && hasExactKeys(input, ["directory"]) && input.directory === owner.directory;
      if (!fits || url === null) throw new Error(stale);
      return readMemorySupport({ url, password }, owner.directory, () => {
        checkMainFrame(request, owner, stale);
        const { engineReady, engineUrl, enginePassword } = engine.state;
        if (!engineReady || engineUrl !== url || enginePassword !== password) throw new Error(stale);
      });
    },

    restartEngine: () => engine.restartEngine(),
  };
}
