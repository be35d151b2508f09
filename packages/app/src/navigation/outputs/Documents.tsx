import { AppWindow, CircleAlert, FolderOpen, TriangleAlert } from "lucide-react";
import { showLocalFileContextMenu } from "../../composer/files/localAttachments";
import { translate } from "../../i18n/translate";
import type { WorkspaceMode } from "../../state/activeSession";
import { dispatchOpenDetail, requestOpenLocalFileLink } from "../../state/paneRequests";
import { attachmentTypeLabel } from "../../thread/models/attachments";
import { filterDeliverableArtifacts, isDocumentArtifact, type SessionArtifact } from "../../thread/models/deliverables";
import type { ArtifactEvidence, OfficePreviewCheck, OfficeValidationCheck } from "../../thread/models/officeChecks";
import type { SessionOutputsProjection } from "../../thread/models/outputs/projection";
import { Button } from "../../ui/Button";
import { DocumentFileIcon } from "../../ui/DocumentFileIcon";
import { pathToFileUrl } from "../../util/fileLinks";
import { joinWorkspacePath, pathBaseName, workspaceRelativePath } from "../../util/paths";
import { countIssues, evidenceDetail, evidenceSummary, pickOfficePreviews } from "./checks";
import { MoreButton } from "./ExpandToggle";
import { OutputRow } from "./OutputRow";
import { SummarySection } from "./SummarySection";
import { useExistingArtifacts } from "./useFiles";

const MAX_ARTIFACTS = 3;
const MAX_ROWS = 5;

export interface SessionDocuments {
  readonly artifacts: readonly SessionArtifact[];
  readonly previews: readonly OfficePreviewCheck[];
  readonly failedChecks: readonly OfficeValidationCheck[];
  readonly count: number;
  /** Not yet known which files are still there. */
  readonly isChecking: boolean;
}

export function useSessionDocuments(
  scope: string,
  summary: SessionOutputsProjection,
  mode: WorkspaceMode,
): SessionDocuments {
  const { officePreviews, artifactChecks } = summary;
  const artifacts = mode === "doc" ? summary.artifacts.filter(isDocumentArtifact) : summary.artifacts;
  const candidates = filterDeliverableArtifacts({ artifacts, officePreviews, artifactChecks });
  const existing = useExistingArtifacts(scope, candidates);
  const previews = pickOfficePreviews(officePreviews, candidates);
  const failedChecks = artifactChecks.filter(({ evidence }) => evidence.status !== "verified");
  return {
    artifacts: existing ?? [],
    previews,
    failedChecks,
    count: (existing?.length ?? 0) + previews.length + failedChecks.length,
    isChecking: existing === undefined && candidates.length > 0,
  };
}

const problemOf = (evidence: ArtifactEvidence | undefined) =>
  evidence && evidence.status !== "verified"
    ? { tone: evidence.status, text: evidenceSummary(evidence), detail: `\n${evidenceDetail(evidence)}` }
    : { tone: undefined, text: undefined, detail: "" };

/** Where a file of the workspace lies. */
function locate(directory: string, path: string) {
  const relativePath = workspaceRelativePath(directory, path);
  if (relativePath === undefined) return undefined;
  return { relativePath, absolutePath: joinWorkspacePath(directory, relativePath), name: pathBaseName(relativePath) };
}

export interface DocumentsProps {
  readonly documents: SessionDocuments;
  readonly directory: string;
  readonly sessionID: string;
  readonly onOpenDock: () => void;
  readonly onOpenFiles: () => void;
}

/** What the agent has delivered. */
export function Documents({ documents, directory, sessionID, onOpenDock, onOpenFiles }: DocumentsProps) {
  const { artifacts, previews, failedChecks, count } = documents;
  const openArtifact = ({ path, scope }: SessionArtifact) => {
    if (scope === "external") {
      const url = pathToFileUrl(path);
      if (url) requestOpenLocalFileLink(url);
      return;
    }
    const file = locate(directory, path);
    if (!file) return;
    onOpenDock();
    dispatchOpenDetail({ kind: "file", scope: "workspace", ...file });
  };
  const showMenu = ({ path }: SessionArtifact) => {
    const file = locate(directory, path);
    if (file) void showLocalFileContextMenu({ path: file.absolutePath, sessionID });
  };

  const evidences = failedChecks.map(({ evidence }) => evidence);
  const hasFailed = evidences.some(({ status }) => status === "failed");
  const rows = [
    ...(evidences.length > 0
      ? [
          <OutputRow
            key="checks"
            icon={hasFailed ? <CircleAlert className="i" /> : <TriangleAlert className="i" />}
            title={translate(
              hasFailed ? "conversation.output.generationFailed" : "conversation.output.generationReview",
            )}
            facts={[translate("conversation.output.count", { n: countIssues(evidences) })]}
            tone={hasFailed ? "failed" : "warning"}
            tip={evidences.map(evidenceDetail).join("\n")}
          />,
        ]
      : []),
    ...artifacts.slice(0, MAX_ARTIFACTS).map((artifact) => {
      const { path, scope, evidence } = artifact;
      const { tone, text, detail } = problemOf(evidence);
      const isExternal = scope === "external";
      return (
        <OutputRow
          key={path}
          icon={<DocumentFileIcon name={path} variant="inline" />}
          title={pathBaseName(path)}
          facts={[
            attachmentTypeLabel(path, ""),
            isExternal ? translate("conversation.output.localFile") : undefined,
            text,
          ]}
          tone={tone}
          tip={`${path}${detail}`}
          onOpen={() => openArtifact(artifact)}
          onMenu={isExternal ? undefined : () => showMenu(artifact)}
        />
      );
    }),
    ...previews.map(({ key, format, previewURL, evidence }) => {
      const { tone, text, detail } = problemOf(evidence);
      return (
        <OutputRow
          key={key}
          icon={<AppWindow className="i" />}
          title={translate(`conversation.output.preview.${format}`)}
          facts={[text]}
          tone={tone}
          tip={`${previewURL}${detail}`}
          onOpen={() => {
            onOpenDock();
            dispatchOpenDetail({ kind: "url", url: previewURL });
          }}
        />
      );
    }),
  ].slice(0, MAX_ROWS);

  return (
    <SummarySection
      name="artifacts"
      title={translate("conversation.output.title")}
      count={count}
      action={
        <Button
          icon
          tone="quiet"
          size="s"
          aria-label={translate("conversation.output.openFiles")}
          onClick={onOpenFiles}
        >
          <FolderOpen className="i i-s" aria-hidden="true" />
        </Button>
      }
    >
      {rows}
      {count > rows.length && (
        <MoreButton
          text={translate("conversation.output.allOutputs")}
          count={count - rows.length}
          onClick={onOpenFiles}
        />
      )}
    </SummarySection>
  );
}
