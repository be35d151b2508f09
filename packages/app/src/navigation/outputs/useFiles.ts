import type { AttachmentInspection, AttachmentInspectionInput, AttachmentStatus } from "@ostrel/protocol/bridge";
import { useEffect, useState } from "react";
import { inspectionStatusByPath } from "../../composer/files/localAttachments";
import type { SessionArtifact } from "../../thread/models/deliverables";
import { type SourceFileQuery, sourceFileAvailabilityRequest } from "../../thread/models/outputs/outputs";
import type { SessionSourceFile } from "../../thread/models/outputs/sourceFiles";
import { getDesktopBridge } from "../../util/bridge";
import { findExistingFiles, inBatches } from "../../util/existingFiles";

const SECOND_LOOK_MS = 400;

/** The files that are still there; nothing until that is known. Those outside the workspace aren't looked for. */
export function useExistingArtifacts(
  scope: string,
  artifacts: readonly SessionArtifact[],
): readonly SessionArtifact[] | undefined {
  const paths = artifacts.flatMap(({ path, scope: place }) => (place === "external" ? [] : [path]));
  const key = JSON.stringify([scope, paths]);
  const [answer, setAnswer] = useState<{ readonly key: string; readonly paths: ReadonlySet<string> }>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the paths
  useEffect(() => {
    let isWanted = true;
    const ask = async () => {
      const find = getDesktopBridge()?.existingWorkspaceFiles;
      if (!find || paths.length === 0) return paths;
      return findExistingFiles(find, paths);
    };
    void ask().then((found) => isWanted && setAnswer({ key, paths: new Set(found) }));
    return () => {
      isWanted = false;
    };
  }, [key]);
  if (answer?.key !== key) return undefined;
  return artifacts.filter(({ path, scope: place }) => place === "external" || answer.paths.has(path));
}

type Inspect = (input: AttachmentInspectionInput) => Promise<readonly AttachmentInspection[]>;

async function inspectInBatches(inspect: Inspect, { paths, sources }: SourceFileQuery, sessionID: string) {
  const found: AttachmentInspection[] = [];
  for (const batch of inBatches(paths)) {
    const own = sources.filter(({ path }) => batch.includes(path));
    // A failed batch leaves its files unknown, not the others.
    found.push(...(await inspect({ paths: batch, sources: own, sessionID }).catch(() => [])));
  }
  return found;
}

export interface SourceAvailability {
  readonly statuses: ReadonlyMap<string, AttachmentStatus>;
  readonly inspections: ReadonlyMap<string, AttachmentInspection>;
}

/** Whether the attached files can still be opened. Looked at anew when the window comes to the front. */
export function useSourceAvailability(directory: string, sessionID: string, files: readonly SessionSourceFile[]) {
  const query = sourceFileAvailabilityRequest(files);
  const key = JSON.stringify([directory, sessionID, query]);
  const [round, setRound] = useState(0);
  const [answer, setAnswer] = useState<SourceAvailability & { readonly key: string; readonly round: number }>();
  const hasFiles = query.paths.length > 0;
  const refresh = () => setRound((last) => last + 1);

  useEffect(() => {
    if (!hasFiles) return;
    const look = () => setRound((last) => last + 1);
    window.addEventListener("focus", look);
    return () => window.removeEventListener("focus", look);
  }, [hasFiles]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the query
  useEffect(() => {
    const inspect = getDesktopBridge()?.inspectLocalAttachments;
    let isWanted = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const tell = (found: readonly AttachmentInspection[]) => {
      if (!isWanted) return [];
      const statuses = inspectionStatusByPath(query.paths, found);
      setAnswer({ key, round, statuses, inspections: new Map(found.map((each) => [each.path, each])) });
      return query.paths.filter((path) => statuses.get(path) === "unavailable");
    };
    const run = async () => {
      if (!inspect) {
        tell([]);
        return;
      }
      const found = await inspectInBatches(inspect, query, sessionID);
      const missing = tell(found);
      if (missing.length === 0) return;
      // The host may just have been busy.
      timer = setTimeout(async () => {
        const again = { paths: missing, sources: query.sources.filter(({ path }) => missing.includes(path)) };
        tell([...found, ...(await inspectInBatches(inspect, again, sessionID))]);
      }, SECOND_LOOK_MS);
    };
    if (hasFiles) void run();
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [key, round]);

  const known = answer?.key === key ? answer : undefined;
  return { known, isChecking: hasFiles && known?.round !== round, hasFiles, refresh };
}
