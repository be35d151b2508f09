import path from "node:path";
import { type ClientDiagnostics, createClientDiagnostics } from "../diagnostics/client-diagnostics";
import { anonymousEndpoint } from "../diagnostics/diagnostic-anonymous";
import type { EngineState } from "../engine/engine-state";
import { areDiagnosticsEnabled, diagnosticsAddress } from "../util/environment";
import type { PackageFacts } from "./locations";

export interface HostDiagnostics {
  readonly current: ClientDiagnostics | null;
  /** The instance of this run, made on first use. */
  open(): ClientDiagnostics;
  /** Records a failure that the host saw, and gives the record's id. Never throws. */
  native(operation: string, code: string, extra?: Readonly<Record<string, unknown>>): string | null;
}

/** The host's own use of diagnostics: anonymous, and silent without an address. */
export function createHostDiagnostics(parts: {
  readonly dataFolder: string;
  readonly facts: PackageFacts;
  readonly engine: () => Readonly<EngineState>;
}): HostDiagnostics {
  const { dataFolder, facts, engine } = parts;
  let current: ClientDiagnostics | null = null;
  const open = () => {
    current ??= createClientDiagnostics({
      file: path.join(dataFolder, "diagnostics", "client-events.json"),
      anonymous: {
        endpoint: anonymousEndpoint(diagnosticsAddress(facts.diagnosticsURL)),
        enabled: () => areDiagnosticsEnabled(),
      },
      server() {
        const { engineUrl: url, enginePassword: password, engineOwned: owned } = engine();
        return { url, password, owned };
      },
      build: () => ({
        ostrelVersion: facts.version,
        ostrelRevision: facts.revision,
        platform: process.platform,
        arch: process.arch,
        engineSource: engine().engineSource,
      }),
    });
    return current;
  };
  return {
    get current() {
      return current;
    },
    open,
    native(operation, code, extra) {
      try {
        return open().native(operation, code, extra);
      } catch {
        return null; // the failure itself is reported elsewhere
      }
    },
  };
}
