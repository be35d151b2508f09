import type { ExternalDirectoryEntry, ExternalDirectoryListing, ExternalFile } from "@ostrel/protocol/bridge";
import { ArrowUp, Folder, RefreshCw } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { ChunkedPlainText } from "../../ui/ChunkedPlainText";
import { DocumentFileIcon } from "../../ui/DocumentFileIcon";
import { Row } from "../../ui/List";
import { Spinner } from "../../ui/StateMark";
import { getDesktopBridge } from "../../util/bridge";
import { externalPreviewErrorKey, formatFileSize, shortDirectoryPath } from "./externalFiles";
import "./FilesPanel.css";

export interface ExternalDirectoryPaneProps {
  readonly rootPath: string;
  readonly rootName: string;
  readonly sessionID?: string | undefined;
}

/** A folder outside the workspace that was attached to a message. Another folder starts anew. */
export function ExternalDirectoryPane(props: ExternalDirectoryPaneProps) {
  useLocale();
  if (!getDesktopBridge()?.listExternalDirectory) {
    return <p className="files-note">{translate("wb.external.unsupported")}</p>;
  }
  return <ExternalDirectory key={props.rootPath} {...props} />;
}

function ExternalDirectory({ rootPath, rootName, sessionID }: ExternalDirectoryPaneProps) {
  const [path, setPath] = useState(rootPath);
  const [revision, setRevision] = useState(0);
  const [listing, setListing] = useState<ExternalDirectoryListing>();
  const [file, setFile] = useState<ExternalFile>();
  const [unanswered, setUnanswered] = useState(0);
  const [error, setError] = useState<MessageKey>();
  /** The file that was asked for last, if this folder is still on show. */
  const wantedFile = useRef<string>(undefined);

  const ask = async <T,>(
    question: Promise<T> | undefined,
    isWanted: () => boolean,
    show: (answer: T | undefined) => void,
  ) => {
    if (!question) return;
    setUnanswered((count) => count + 1);
    setError(undefined);
    try {
      const answer = await question;
      if (isWanted()) show(answer);
    } catch (failure) {
      if (!isWanted()) return;
      show(undefined);
      setError(externalPreviewErrorKey(failure));
    } finally {
      setUnanswered((count) => count - 1);
    }
  };
  const session = sessionID ? { sessionID } : {};

  // biome-ignore lint/correctness/useExhaustiveDependencies: the folder is read again when it is another one, or on request
  useEffect(() => {
    let isWanted = true;
    const listDirectory = getDesktopBridge()?.listExternalDirectory;
    void ask(listDirectory?.({ path, ...session }), () => isWanted, setListing);
    return () => {
      isWanted = false;
      wantedFile.current = undefined;
    };
  }, [path, revision, sessionID]);

  const enter = (folder: string) => {
    setFile(undefined);
    setPath(folder);
  };
  const choose = (entry: ExternalDirectoryEntry) => {
    if (entry.type === "directory") return enter(entry.path);
    const readFile = getDesktopBridge()?.readExternalFile;
    wantedFile.current = entry.path;
    void ask(readFile?.({ path: entry.path, ...session }), () => wantedFile.current === entry.path, setFile);
  };

  const isLoading = unanswered > 0 || (!listing && !error);
  const entries = listing?.entries ?? [];
  const parentPath = listing?.parentPath;
  return (
    <div className="files-panel">
      <div className="files-toolbar">
        <Button
          tone="quiet"
          icon
          aria-label={translate("wb.files.up")}
          tip={translate("wb.files.up")}
          disabled={parentPath === undefined || isLoading}
          onClick={() => parentPath !== undefined && enter(parentPath)}
        >
          <ArrowUp className="i" aria-hidden="true" />
        </Button>
        <div className="external-name grow">
          <b className="cut" title={rootPath}>
            {rootName}
          </b>
          <small className="cut" title={path}>
            {shortDirectoryPath(path)}
          </small>
        </div>
        <Button
          tone="quiet"
          icon
          aria-label={translate("wb.files.refresh")}
          tip={translate("wb.files.refresh")}
          busy={isLoading}
          onClick={() => setRevision((count) => count + 1)}
        >
          <RefreshCw className="i" aria-hidden="true" />
        </Button>
      </div>
      <div className="files-list external-list" aria-busy={isLoading}>
        {entries.length === 0 && <EmptyList isLoading={isLoading} error={error} />}
        {entries.map((entry) => (
          <Row
            key={entry.path}
            kind="tree-row"
            data-kind={entry.type}
            title={entry.name}
            current={entry.path === file?.path}
            // The second click of a double click on a folder would open what stands there now.
            onClick={({ detail }) => detail <= 1 && choose(entry)}
          >
            {entry.type === "directory" ? (
              <Folder className="i files-folder" aria-hidden="true" />
            ) : (
              <DocumentFileIcon name={entry.name} mime={entry.mime} variant="tree" />
            )}
            <span className="grow cut">{entry.name}</span>
            {entry.type === "file" && <span className="num">{formatFileSize(entry.size)}</span>}
          </Row>
        ))}
      </div>
      <div className="external-preview">
        {file?.dataURL !== undefined ? (
          <img src={file.dataURL} alt={file.name} />
        ) : file?.content !== undefined ? (
          <pre>
            <ChunkedPlainText text={file.content} />
          </pre>
        ) : (
          <p className="files-note" role={error ? "alert" : undefined}>
            {translate(error ?? "wb.external.select")}
          </p>
        )}
      </div>
    </div>
  );
}

function EmptyList({ isLoading, error }: { readonly isLoading: boolean; readonly error: MessageKey | undefined }) {
  if (isLoading) {
    return (
      <p className="files-note" role="status">
        <Spinner /> {translate("wb.files.loading")}
      </p>
    );
  }
  return (
    <p className="files-note" role={error ? "alert" : undefined}>
      {translate(error ?? "wb.external.empty")}
    </p>
  );
}
