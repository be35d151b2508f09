import type { PermissionReply, PermissionRequest } from "@ostrel/protocol/engine";
import { useEffect, useId, useMemo, useRef, useSyncExternalStore } from "react";
import { requestFailureText } from "../../i18n/requestFailures";
import { translate, translatePhrase } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime } from "../../runtime/provider/hooks";
import type { PartsByMessage } from "../../thread/models/records";
import { Button } from "../../ui/Button";
import { AskCard } from "../../ui/Card";
import { DiffCounts } from "../../ui/DiffCounts";
import { focusedElement, focusReturnTarget } from "../../ui/layers";
import { stripDirectoryPrefix, workspaceRelativePath } from "../../util/paths";
import { useCardKeys } from "../cardKeys";
import { KeySign } from "../KeySign";
import { PromptSourceLabel } from "../PromptSourceLabel";
import type { PromptSource } from "../pendingPrompts";
import "../prompts.css";
import { PermissionFeedbackForm } from "./PermissionFeedbackForm";
import {
  alwaysAllowedText,
  buildMessagePreview,
  buildPermissionPreview,
  type DiffPreview,
  type MessagePreview,
  offersAlwaysAllow,
  permissionSubject,
  permissionTitle,
  readPermissionSafetyCheck,
  type SshPreview,
} from "./preview";
import { getPermissionReplyState, isPermissionPending } from "./replyState";
import "./PermissionCard.css";

export interface PermissionCardProps {
  readonly request: PermissionRequest;
  /** Only the newest card answers to keys. */
  readonly latest: boolean;
  readonly source?: PromptSource | undefined;
  readonly mode: "code" | "doc";
  readonly directory: string;
  readonly parts: PartsByMessage;
}

/** The agent wants to do something: the card shows what, and the user decides. */
export function PermissionCard(props: PermissionCardProps) {
  const { request, latest, mode, directory, parts } = props;
  useLocale();
  const headID = useId();
  const { id, sessionID } = request;
  const card = useRef<HTMLElement>(null);
  const noteButton = useRef<HTMLButtonElement>(null);
  /** What had the focus when the note was begun. */
  const writer = useRef<HTMLElement>(null);
  const { state, reply, edit, close } = usePermissionReply(directory, request, () =>
    focusReturnTarget(noteButton.current, writer.current)?.focus(),
  );
  const { pending, editing } = state;
  const offersAlways = offersAlwaysAllow(request);
  const always = offersAlways && mode !== "doc" ? alwaysAllowedText(request) : undefined;
  const subject = mode === "doc" ? undefined : permissionSubject(request, parts);

  const answers = {
    enter: () => void reply("once"),
    "shift+enter": () => void (offersAlways && reply("always")),
    escape: () => void reply("reject"),
    digit: undefined,
  };
  const ofNote = { enter: undefined, "shift+enter": undefined, escape: close, digit: undefined };
  useCardKeys(card, { kind: "permission", isNewest: latest, keys: editing && !pending ? ofNote : answers });

  return (
    <AskCard
      ref={card}
      tabIndex={-1}
      className="prompt permission-card"
      data-testid="approval-card"
      data-permission-id={id}
      data-session-id={sessionID}
      state="waiting"
      kind={translate(mode === "doc" ? "conversation.confirm" : "approval.permission")}
      title={mode === "doc" ? undefined : permissionTitle(request.permission)}
      trailing={mode === "doc" ? undefined : <PromptSourceLabel source={props.source} />}
      headID={headID}
      aria-busy={pending || undefined}
    >
      {mode === "doc" ? <p>{translate("conversation.docPermission")}</p> : <PermissionSubject {...props} />}
      <div className="actions" data-permission-native-control="true">
        <Button tone="primary" disabled={pending} aria-description={subject} onClick={() => void reply("once")}>
          <KeySign of="enter">{translate("approval.allowOnce")}</KeySign>
        </Button>
        {offersAlways && (
          <Button disabled={pending} tip={always} aria-description={always} onClick={() => void reply("always")}>
            <KeySign of="shift+enter">{translate("approval.allowAlways")}</KeySign>
          </Button>
        )}
        <Button disabled={pending} onClick={() => void reply("reject")}>
          <KeySign of="escape">{translate("approval.reject")}</KeySign>
        </Button>
        <Button
          ref={noteButton}
          tone="quiet"
          disabled={pending}
          aria-expanded={editing}
          onClick={() => {
            writer.current = focusedElement();
            edit({ editing: !editing });
          }}
        >
          {translate("approval.rejectFeedback")}
        </Button>
      </div>
      {editing && (
        <PermissionFeedbackForm
          message={state.message}
          busy={pending}
          onChange={(message) => edit({ message })}
          onCancel={close}
          onSubmit={() => void reply("reject", state.message)}
        />
      )}
      {pending && (
        <p className="muted" role="status">
          {translate("approval.replyPending")}
        </p>
      )}
      {state.error && (
        <p className="prompt-error" role="alert">
          {translatePhrase(state.error)}
        </p>
      )}
    </AskCard>
  );
}

/** One reply at a time, whichever card, key or click it comes from. */
function usePermissionReply(directory: string, request: PermissionRequest, leaveNote: () => void) {
  const runtime = useRuntime();
  const { id, sessionID } = request;
  const shared = useMemo(
    () => getPermissionReplyState(runtime, directory, sessionID, id),
    [runtime, directory, sessionID, id],
  );
  const state = useSyncExternalStore(shared.subscribe, shared.read);
  const isWaiting = () => isPermissionPending(runtime, directory, sessionID, id);
  useEffect(
    () => () => {
      if (!isPermissionPending(runtime, directory, sessionID, id)) shared.clear();
    },
    [runtime, directory, sessionID, id, shared],
  );
  const edit = (change: Partial<typeof state>) => shared.write({ ...shared.read(), ...change });

  async function reply(kind: PermissionReply, note?: string): Promise<void> {
    if (shared.read().pending) return;
    edit({ error: "", pending: true });
    try {
      const isAccepted = await runtime.actions.replyPermission(directory, sessionID, request, kind, note);
      if (isAccepted || !isWaiting()) shared.clear();
      else edit({ error: translate("approval.replyStale") });
    } catch (error) {
      if (isWaiting()) edit({ error: requestFailureText(error, translate("approval.replyFailed")) });
      else shared.clear();
    }
    if (shared.read().pending) edit({ pending: false });
  }

  function close(): void {
    edit({ editing: false });
    leaveNote();
  }
  return { state, reply, edit, close };
}

// What it is about

function PermissionSubject({ request, directory, parts }: PermissionCardProps) {
  const preview = buildPermissionPreview(request);
  const message = buildMessagePreview(request, parts);
  const safety = readPermissionSafetyCheck(request.metadata);
  const { permission, patterns = [] } = request;
  const isPeer = permission === "send_message" || permission === "list_agents";
  const nameOf = (path: string) => workspaceRelativePath(directory, path) ?? path;
  const isShownByPreview =
    preview?.kind === "ssh" || (preview?.kind === "diff" && nameOf(patterns.join()) === nameOf(preview.file));
  const subject = isPeer || isShownByPreview ? "" : permissionSubject(request, parts);
  return (
    <>
      {subject && <pre className="permission-patterns">{subject}</pre>}
      {message && <MessageSubject message={message} />}
      {safety && (
        <p className="permission-safety" role="alert" data-critical={safety.critical || undefined}>
          {translate("conversation.ssh.safetyWarning", { reason: safety.reason })}
        </p>
      )}
      {preview?.kind === "ssh" && <SshSubject preview={preview} />}
      {preview?.kind === "diff" && <DiffSubject preview={preview} directory={directory} />}
    </>
  );
}

function MessageSubject({ message }: { readonly message: MessagePreview }) {
  const { target, summary, body, notify } = message;
  return (
    <div className="permission-message">
      <p>
        {translate("conversation.peer.sendTo", { target })}
        {summary && ` · ${summary}`}
      </p>
      {body && <pre>{body}</pre>}
      {notify && (
        <small className="muted">
          {translate(body ? "conversation.peer.alsoSubscribe" : "conversation.peer.subscribeOnly")}
        </small>
      )}
    </div>
  );
}

function SshSubject({ preview }: { readonly preview: SshPreview }) {
  const { target, sshSessionId, cwd, workdir, command } = preview;
  return (
    <div className="permission-ssh">
      {target && (
        <p>
          <span className="muted">Target: </span>
          {target} {sshSessionId && <small className="muted">{sshSessionId}</small>}
        </p>
      )}
      {(cwd || workdir) && (
        <p>
          {cwd && (
            <>
              <span className="muted">cwd: </span>
              {cwd}{" "}
            </>
          )}
          {workdir && (
            <>
              <span className="muted">workdir: </span>
              {workdir}
            </>
          )}
        </p>
      )}
      {command && <pre>{command}</pre>}
    </div>
  );
}

function DiffSubject({ preview, directory }: { readonly preview: DiffPreview; readonly directory: string }) {
  const { file, lines, hidden, additions, deletions } = preview;
  return (
    <div className="permission-diff">
      <div className="permission-diff-head">
        <span className="cut">{stripDirectoryPrefix(directory, file)}</span>
        <DiffCounts additions={additions} deletions={deletions} />
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: long lines must be reached with the keyboard too */}
      <pre tabIndex={0}>
        {lines.map(({ kind, text }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines stay in their order
          <span key={index} className={`permission-diff-line is-${kind}`}>
            {text || " "}
          </span>
        ))}
      </pre>
      {hidden > 0 && <p className="permission-diff-more">{translate("approval.moreLines", { n: hidden })}</p>}
    </div>
  );
}
