import { Check, CircleAlert, Clock, RefreshCw } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { isSessionOwnershipBlocked } from "../../composer/queue/sessionDriver";
import { requestFailureText } from "../../i18n/requestFailures";
import { inLanguage, type TextPair, translatePhrase } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime, useSseState } from "../../runtime/provider/hooks";
import { isWindowAt } from "../../runtime/workspace/currentWorkspace";
import {
  listPeerSessions,
  openPeerSourceSession,
  PEER_MESSAGE_MAX_CHARS,
  type PeerSendReceipt,
  type PeerSession,
} from "../../session/actions/peers";
import { rowTitle } from "../../session/titles/autoTitle";
import { cleanPeerNoticeText, describePeerDelivery } from "../../thread/models/peerMessages";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { Disclosure } from "../../ui/Disclosure";
import { SearchField, TextArea } from "../../ui/Field";
import type { ElementRef } from "../../ui/layers";
import { searchable } from "../../util/text";
import {
  EMPTY_PEER_DRAFT,
  isAcceptedReceipt,
  isPeerSendInFlight,
  onPeerSendSettled,
  type PeerDialogDraft,
  peerDialogKey,
  readPeerDraft,
  savePeerDraft,
  sendPeerDialogMessage,
} from "./peerDialogSends";
import "./PeerDialog.css";

export interface PeerDialogProps {
  readonly directory: string;
  /** The conversation that writes. */
  readonly sessionID: string;
  readonly returnFocusRef?: ElementRef | undefined;
  readonly onClose: () => void;
}

const PEER_STATUS_LABELS: Readonly<Record<PeerSession["status"], TextPair>> = {
  idle: ["空闲", "Idle"],
  busy: ["正在工作", "Working"],
  retry: ["重试中", "Retrying"],
};

/** Lets a conversation write to another one. */
export function PeerDialog(props: PeerDialogProps) {
  const { returnFocusRef, onClose } = props;
  useLocale();
  const title = inLanguage("联系其他对话", "Contact another conversation");
  const search = useRef<HTMLInputElement>(null);
  const dialog = usePeerDialog(props);
  const { receipt, target, sending, error } = dialog;
  return (
    <Dialog
      title={title}
      aria-label={title}
      closeLabel={inLanguage("关闭联系对话", "Close")}
      width={520}
      busy={sending}
      initialFocusRef={search}
      returnFocusRef={returnFocusRef}
      onClose={onClose}
      data-testid="peer-dialog"
    >
      <div className="peer-dialog">
        {receipt ? (
          <Receipt dialog={dialog} receipt={receipt} onClose={onClose} />
        ) : target ? (
          <Compose dialog={dialog} target={target} />
        ) : (
          <Picker dialog={dialog} search={search} />
        )}
        {error && (
          <p className="peer-error" role="alert">
            {translatePhrase(error)}
          </p>
        )}
      </div>
    </Dialog>
  );
}

type PeerDialogState = ReturnType<typeof usePeerDialog>;

function usePeerDialog({ directory, sessionID }: PeerDialogProps) {
  const runtime = useRuntime();
  const connection = useSseState();
  const key = peerDialogKey(directory, sessionID);
  const [targets, setTargets] = useState<readonly PeerSession[]>([]);
  const [phase, setPhase] = useState<"loading" | "ready" | "error">("loading");
  const [reloads, setReloads] = useState(0);
  const [draft, setDraft] = useState<PeerDialogDraft>(() => readPeerDraft(runtime, key));
  const [sending, setSending] = useState(() => isPeerSendInFlight(runtime, key));
  const [receipt, setReceipt] = useState<PeerSendReceipt>();
  const [error, setError] = useState("");

  // `reloads` rises when the user has the list read again.
  useEffect(() => {
    const controller = new AbortController();
    setPhase("loading");
    setError("");
    listPeerSessions(runtime, directory, sessionID, controller.signal).then(
      (found) => {
        if (controller.signal.aborted) return;
        const { instances } = runtime.store.get();
        setTargets(
          found.map((each) => ({ ...each, name: rowTitle(instances[each.directory], { ...each, title: each.name }) })),
        );
        setPhase("ready");
      },
      (reason: unknown) => {
        if (controller.signal.aborted) return;
        setPhase("error");
        setError(requestFailureText(reason, "暂时无法读取对话列表"));
      },
    );
    return () => controller.abort();
  }, [runtime, directory, sessionID, reloads]);

  useEffect(
    () =>
      onPeerSendSettled(runtime, key, (outcome) => {
        setSending(false);
        setReceipt(outcome.result);
        setError(outcome.error ?? "");
        if (outcome.result && isAcceptedReceipt(outcome.result)) {
          setDraft((last) => ({ ...EMPTY_PEER_DRAFT, targetID: last.targetID }));
        }
      }),
    [runtime, key],
  );

  function edit(change: Partial<PeerDialogDraft>): void {
    const next = { ...draft, ...change };
    setDraft(next);
    savePeerDraft(runtime, key, next);
    if (change.targetID !== undefined) setError("");
  }

  const isBlocked = isSessionOwnershipBlocked(runtime, directory, sessionID);
  const blockedReason =
    connection !== "connected"
      ? inLanguage("等待本地引擎连接后再发送", "Wait for the connection to the local Engine")
      : isBlocked
        ? inLanguage("当前对话处于只读状态", "This conversation is read-only")
        : undefined;
  const isEmpty = draft.message.trim() === "" && !draft.notify;
  const canSend = !sending && !blockedReason && phase === "ready" && !isEmpty;

  return {
    targets,
    target: targets.find(({ id }) => id === draft.targetID),
    phase,
    draft,
    sending,
    receipt,
    error,
    blockedReason,
    canSend,
    edit,
    reload: () => setReloads((count) => count + 1),
    editAgain: () => setReceipt(undefined),
    send() {
      // The window may have gone on to another workspace.
      if (!canSend || !isWindowAt(directory) || isPeerSendInFlight(runtime, key)) return;
      setSending(true);
      setError("");
      void sendPeerDialogMessage(runtime, directory, sessionID, draft);
    },
    async openTarget(targetID: string): Promise<boolean> {
      try {
        await openPeerSourceSession(runtime, directory, targetID);
        return true;
      } catch {
        // The reason isn't shown: it wouldn't help the user.
        setError("目标对话暂时无法打开");
        return false;
      }
    },
  };
}

const SECTIONS: readonly { readonly kind: PeerSession["kind"]; readonly title: TextPair }[] = [
  { kind: "peer", title: ["其他对话", "Other conversations"] },
  { kind: "subagent", title: ["子代理", "Subagents"] },
];

function Picker(props: { readonly dialog: PeerDialogState; readonly search: { current: HTMLInputElement | null } }) {
  const { dialog, search } = props;
  const { targets, phase, edit, reload } = dialog;
  const [query, setQuery] = useState("");
  const wanted = searchable(query);
  const matches = targets.filter(({ name, ref, directory }) =>
    searchable(`${name} ${ref} ${directory}`).includes(wanted),
  );
  return (
    <>
      <div className="peer-search">
        <SearchField
          ref={search}
          label={inLanguage("搜索可联系对话", "Search conversations")}
          placeholder={inLanguage("搜索名称或工作区…", "Search names or workspaces…")}
          value={query}
          onChange={(event) => setQuery(event.currentTarget.value)}
        />
        <Button
          icon
          aria-label={inLanguage("刷新可联系对话", "Refresh conversations")}
          disabled={phase === "loading"}
          onClick={reload}
        >
          <RefreshCw className="i" />
        </Button>
      </div>
      <div className="peer-list" aria-busy={phase === "loading"}>
        {phase === "loading" && (
          <p className="muted">{inLanguage("正在查找可联系的对话…", "Looking for conversations…")}</p>
        )}
        {phase === "ready" && matches.length === 0 && (
          <p className="muted">
            {targets.length > 0
              ? inLanguage("没有匹配的对话", "No matching conversation")
              : inLanguage("暂时没有可联系的其他对话", "There is no other conversation to contact right now")}
          </p>
        )}
        {phase === "ready" &&
          SECTIONS.map(({ kind, title }) => {
            const section = matches.filter((target) => target.kind === kind);
            return (
              section.length > 0 && (
                <section key={kind} aria-label={inLanguage(...title)}>
                  <h3>{inLanguage(...title)}</h3>
                  {section.map((target) => (
                    <button
                      key={target.id}
                      type="button"
                      className="peer-target"
                      data-testid="peer-target"
                      onClick={() => edit({ targetID: target.id })}
                    >
                      <TargetLine target={target} targets={targets} />
                    </button>
                  ))}
                </section>
              )
            );
          })}
      </div>
      <p className="muted peer-hint">
        {inLanguage(
          "选择一段对话，发送消息或订阅它的进展。",
          "Choose a conversation to send it a message or to follow its progress.",
        )}
      </p>
    </>
  );
}

/** Conversations of the same name are told apart by their reference. */
function TargetLine({ target, targets }: { readonly target: PeerSession; readonly targets: readonly PeerSession[] }) {
  const { name, ref, directory, status } = target;
  const isShared = targets.filter((other) => other.name === name).length > 1;
  return (
    <>
      <span className="cut">{isShared ? `${name} [${ref}]` : name}</span>
      <small className="muted cut" title={directory}>
        {directory}
      </small>
      <small className="peer-target-status" data-live={status !== "idle" || undefined}>
        {inLanguage(...PEER_STATUS_LABELS[status])}
      </small>
    </>
  );
}

function Compose({ dialog, target }: { readonly dialog: PeerDialogState; readonly target: PeerSession }) {
  const { draft, sending, blockedReason, canSend, edit, send, targets } = dialog;
  const isSubscription = draft.notify && draft.message.trim() === "";
  return (
    <>
      <button
        type="button"
        className="peer-target"
        data-testid="peer-change-target"
        disabled={sending}
        onClick={() => edit({ targetID: "" })}
      >
        <TargetLine target={target} targets={targets} />
      </button>
      <TextArea
        label={inLanguage("消息内容", "Message")}
        data-testid="peer-compose-input"
        autoFocus
        rows={6}
        maxLength={PEER_MESSAGE_MAX_CHARS}
        placeholder={inLanguage("告诉对方需要协作的事情…", "Say what you need from the other side…")}
        disabled={sending}
        value={draft.message}
        onChange={(event) => edit({ message: event.currentTarget.value })}
      />
      <label className="peer-notify">
        <input
          type="checkbox"
          checked={draft.notify}
          disabled={sending}
          onChange={(event) => edit({ notify: event.currentTarget.checked })}
        />
        {inLanguage("对方空闲时通知我", "Notify me when it is idle")}
      </label>
      <div className="peer-actions">
        <small className="muted">
          {blockedReason ??
            (isSubscription
              ? inLanguage("仅订阅通知，不发送消息", "Asks for a notification only; no message is sent")
              : inLanguage(
                  "发送文字内容，文件和历史不会自动附上",
                  "Sends the text; files and history are not attached",
                ))}
        </small>
        <Button tone="primary" data-testid="peer-send" disabled={!canSend} onClick={send}>
          {sending
            ? inLanguage("发送中…", "Sending…")
            : isSubscription
              ? inLanguage("订阅通知", "Notify me")
              : inLanguage("发送消息", "Send message")}
        </Button>
      </div>
    </>
  );
}

function Receipt(props: {
  readonly dialog: PeerDialogState;
  readonly receipt: PeerSendReceipt;
  readonly onClose: () => void;
}) {
  const { dialog, receipt, onClose } = props;
  const { target } = dialog;
  const { label, detail, tone } = describePeerDelivery(receipt.status);
  const isAccepted = isAcceptedReceipt(receipt);
  const Icon = tone === "bad" || tone === "attention" ? CircleAlert : receipt.status === "queued" ? Clock : Check;
  const output = receipt.status === "error" ? cleanPeerNoticeText(receipt.output) : "";
  return (
    <div className="peer-receipt" data-testid="peer-direct-receipt" data-tone={tone}>
      <h3>
        <Icon className="i" /> {label}
      </h3>
      {target && <p>{target.name}</p>}
      {detail && <p className="muted">{detail}</p>}
      {output && (
        <Disclosure summary={inLanguage("查看详情", "Details")}>
          <pre>{output}</pre>
        </Disclosure>
      )}
      <div className="peer-actions">
        {target && (
          <Button
            onClick={async () => {
              if (await dialog.openTarget(target.id)) onClose();
            }}
          >
            {inLanguage("打开对话", "Open conversation")}
          </Button>
        )}
        <Button tone="primary" onClick={isAccepted ? onClose : dialog.editAgain}>
          {isAccepted ? inLanguage("完成", "Done") : inLanguage("返回修改", "Back to the message")}
        </Button>
      </div>
    </div>
  );
}
