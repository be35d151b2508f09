/** Puts the services for local files together. Their handlers carry the names of the bridge's members. */

import type { Shell } from "@ostrel/shell/port";
import type { HostEvents } from "../ipc/host-events";
import type { TrustedSenders } from "../ipc/trusted-senders";
import type { WindowBindings } from "../ipc/window-binding";
import type { EngineAddress } from "../util/http";
import { createAttachmentChecks } from "./attachment-inspection";
import { createExternalFiles } from "./external-files";
import { createFileDialogs } from "./file-dialogs";
import { createFileGrants } from "./file-grants";
import { createFileReading } from "./file-reading";
import { createMarkdownExport } from "./markdown-export";
import { createReadPreviewCapabilityStore } from "./read-preview-capability";
import { createSessionAttachments } from "./session-attachments";
import { createSkills } from "./skills";
import { createSourceAttachmentVerifier } from "./source-attachment-verification";
import { createWorkspaceHtmlPreviewServer } from "./workspace-html-preview";

export interface FileServicesParts {
  readonly shell: Pick<Shell, "dialogs" | "system">;
  readonly events: HostEvents;
  readonly trust: TrustedSenders;
  readonly bindings: WindowBindings;
  /** The engine's address while it is ready. */
  readonly engine: () => EngineAddress | null;
  /** Folder above the user's skills; by default the home folder. */
  readonly home?: string;
}

export type FileServices = ReturnType<typeof createFileServices>;

export function createFileServices(parts: FileServicesParts) {
  const { shell, events, trust, bindings, engine } = parts;
  const sessionAttachments = createSessionAttachments(engine);
  const grants = createFileGrants({ events, bindings, sessionAttachments });
  const capabilities = createReadPreviewCapabilityStore(events);
  const attachments = createAttachmentChecks({
    events,
    trust,
    bindings,
    grants,
    capabilities,
    sessionAttachments,
    verifier: createSourceAttachmentVerifier(engine),
  });
  const htmlPreview = createWorkspaceHtmlPreviewServer();
  const { resolveLocalAttachmentOpenPath, ...reading } = createFileReading({
    system: shell.system,
    bindings,
    grants,
    capabilities,
    attachments,
    sessionAttachments,
    engine,
    htmlPreview,
  });

  return {
    grants,
    attachments,
    sessionAttachments,
    resolveLocalAttachmentOpenPath,
    workspaceHtmlPreviewServer: htmlPreview,
    /** Handlers of the gate "window" (see `ipc/router.ts`). */
    handlers: {
      ...createFileDialogs({ shell, bindings, grants }),
      ...reading,
      ...createExternalFiles({ bindings, grants }),
      ...createMarkdownExport(shell),
      ...createSkills({ shell, ...(parts.home === undefined ? {} : { home: parts.home }) }),
      inspectLocalAttachments: attachments.inspectLocalAttachments,
    },
  };
}
