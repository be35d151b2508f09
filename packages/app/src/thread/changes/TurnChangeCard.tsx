import { ChevronRight, FileDiff, Undo2 } from "lucide-react";
import { type Ref, useId, useRef, useState } from "react";
import { translate, translatePhrase } from "../../i18n/translate";
import { requestOpenDiff } from "../../state/paneRequests";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { DiffCounts } from "../../ui/DiffCounts";
import type { FileChangeEntry, FileChangeSummary } from "../models/fileChanges";
import { LaterChangesQuestion, type LaterChangesQuestionProps } from "./LaterChangesQuestion";
import "../../ui/List.css";
import "./TurnChangeCard.css";

export interface TurnUndo {
  readonly busy: boolean;
  /** Why the last try has failed. */
  readonly error: string | undefined;
  /** Present when taking the turn back would also drop what was written later: the user has to agree. */
  readonly question?: Pick<LaterChangesQuestionProps, "files" | "onConfirm" | "onCancel"> | undefined;
  run(): void;
}

export interface TurnChangeCardProps {
  summary: FileChangeSummary;
  turnID: string;
  /** Missing where the turn can't be taken back by itself. */
  undo?: TurnUndo | undefined;
}

const SHOWN_FILES = 3;

/** The files that a turn has changed, with the way to their review. */
export function TurnChangeCard({ summary, turnID, undo }: TurnChangeCardProps) {
  const { files, additions, deletions } = summary;
  const [expanded, setExpanded] = useState(false);
  const listID = useId();
  const undoButton = useRef<HTMLButtonElement>(null);
  const hidden = files.length - SHOWN_FILES;
  const status = translate("conversation.editedFiles", { n: files.length });
  const stats = `+${additions} -${deletions}`;
  return (
    <Card
      className="turn-change-summary"
      data-testid="turn-change-summary"
      data-scope="lastTurn"
      data-turn-id={turnID}
      aria-label={translate("conversation.reviewTurn", { status, stats })}
      icon={<FileDiff className="i" />}
      title={status}
      note={<DiffCounts additions={additions} deletions={deletions} />}
      actions={
        <>
          {undo && <UndoButton undo={undo} ref={undoButton} />}
          <Button
            size="s"
            data-testid="turn-change-summary-review"
            onClick={() => requestOpenDiff({ scope: "lastTurn", turnID })}
          >
            {translate("conversation.review")}
          </Button>
        </>
      }
    >
      <ul id={listID} className="turn-change-files" data-testid="turn-change-files">
        {(expanded ? files : files.slice(0, SHOWN_FILES)).map((file) => (
          <FileRow key={file.path} file={file} turnID={turnID} />
        ))}
      </ul>
      {hidden > 0 && (
        <button
          type="button"
          className="turn-change-more"
          data-testid="turn-change-summary-more"
          aria-expanded={expanded}
          aria-controls={listID}
          onClick={() => setExpanded(!expanded)}
        >
          {expanded ? translate("conversation.collapse") : translate("conversation.moreFiles", { n: hidden })}
          <ChevronRight className="i i-s chev" />
        </button>
      )}
      {undo?.question && (
        <LaterChangesQuestion {...undo.question} action={translate("conversation.undo")} opener={undoButton} />
      )}
      {undo?.error !== undefined && (
        <p className="turn-change-error" role="alert">
          {translatePhrase(undo.error)}
        </p>
      )}
    </Card>
  );
}

function UndoButton({ undo, ref }: { undo: TurnUndo; ref: Ref<HTMLButtonElement> }) {
  const label = translate("conversation.undoTurn");
  return (
    <Button
      ref={ref}
      size="s"
      tone="quiet"
      data-testid="turn-change-summary-undo"
      aria-label={label}
      tip={label}
      busy={undo.busy}
      onClick={undo.run}
    >
      {!undo.busy && <Undo2 className="i i-s" />}
      {translate("conversation.undo")}
    </Button>
  );
}

function FileRow({ file, turnID }: { file: FileChangeEntry; turnID: string }) {
  const { path, additions = 0, deletions = 0 } = file;
  const nameAt = path.lastIndexOf("/") + 1;
  return (
    <li className="file-row turn-change-file">
      <button
        type="button"
        className="turn-change-path ostrel-path-hover"
        data-path-tooltip={path}
        data-tip={path}
        aria-label={translate("conversation.openFile", { path })}
        onClick={() => requestOpenDiff({ scope: "lastTurn", turnID, path })}
      >
        <span className="cut muted">{path.slice(0, nameAt)}</span>
        <span className="cut">{path.slice(nameAt)}</span>
      </button>
      <DiffCounts additions={additions} deletions={deletions} />
    </li>
  );
}
