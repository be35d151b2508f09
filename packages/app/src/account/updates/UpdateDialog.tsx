import type { VersionInfo } from "@ostrel/protocol/bridge";
import { lazy, Suspense } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { BrandMark } from "../../ui/brand/BrandMark";
import { CopyButton } from "../../ui/CopyButton";
import { Dialog } from "../../ui/Dialog";
import { Disclosure } from "../../ui/Disclosure";
import { moveFocus } from "../../ui/keptFocus";
import { Progress } from "../../ui/Progress";
import { Spinner } from "../../ui/StateMark";
import { MAKER_NOTICE } from "../../util/site";
import { BetaUpdateSwitch } from "./BetaUpdateSwitch";
import { type UpdateState, type UpdateStoreSnapshot, updateErrorHint } from "./store";
import "./UpdateDialog.css";

const ReleaseNotes = lazy(async () => ({ default: (await import("./ReleaseNotes")).ReleaseNotes }));

const MEGABYTE = 1024 * 1024;

export interface ShownRelease {
  readonly version: string;
  readonly releaseNotes?: string | undefined;
}

interface RestartGate {
  readonly count: number | undefined;
  /** The question has only just appeared: a press may still be meant for the button that was there before. */
  readonly isNew: boolean;
}

export interface UpdateDialogProps {
  readonly snapshot: UpdateStoreSnapshot;
  /** Nothing until the host has answered. */
  readonly version: Partial<VersionInfo> | undefined;
  readonly details: ShownRelease | undefined;
  /** Asks before the restart; `count` is missing when it isn't known what runs. */
  readonly restartGate: RestartGate | undefined;
  readonly activityPending: boolean;
  readonly canCancel: boolean;
  readonly onClose: () => void;
  readonly onCheck: () => void;
  readonly onDownload: () => void;
  readonly onCancel: () => void;
  readonly onRequestInstall: () => void;
  readonly onConfirmInstall: () => void;
  readonly onKeepWorking: () => void;
  readonly onEngineDetails?: (() => void) | undefined;
}

/** "50.0 MB / 100.0 MB" while a download tells its size. */
function formatTransferredBytes(update: UpdateState): string | undefined {
  if (update.status !== "downloading" && update.status !== "cancelling") return undefined;
  const { transferredBytes, totalBytes } = update;
  if (transferredBytes === undefined || totalBytes === undefined) return undefined;
  const megabytes = (bytes: number) => `${(bytes / MEGABYTE).toFixed(1)} MB`;
  return `${megabytes(transferredBytes)} / ${megabytes(totalBytes)}`;
}

function formatDownloadSpeed(update: UpdateState): string | undefined {
  if (update.status !== "downloading" || update.bytesPerSecond === undefined) return undefined;
  const units = ["B", "KB", "MB", "GB"] as const;
  const step = update.bytesPerSecond < 1 ? 0 : Math.floor(Math.log(update.bytesPerSecond) / Math.log(1024));
  const index = Math.min(units.length - 1, step);
  return `${(update.bytesPerSecond / 1024 ** index).toFixed(index === 0 ? 0 : 1)} ${units[index]}/s`;
}

/** The state in one word, so that texts and buttons agree. */
type Phase =
  | "installing"
  | "confirm"
  | "cancelling"
  | "checking"
  | "downloading"
  | "downloaded"
  | "available"
  | "error"
  | "unsupported"
  | "current"
  | "idle";

function phaseOf({ snapshot, restartGate }: UpdateDialogProps): Phase {
  const { update, pending, checkedAt } = snapshot;
  const { status } = update;
  if (pending === "install") return "installing";
  if (restartGate) return "confirm";
  if (status === "cancelling" || pending === "cancel") return "cancelling";
  if (status === "checking" || pending === "check") return "checking";
  if (status !== "idle") return status;
  return checkedAt === undefined ? "idle" : "current";
}

const TITLES: Readonly<Record<Exclude<Phase, "available">, MessageKey>> = {
  installing: "ws.update.installing",
  confirm: "ws.update.confirm",
  cancelling: "ws.update.cancelling",
  checking: "ws.update.checking",
  downloading: "ws.update.downloading",
  downloaded: "ws.update.ready",
  error: "ws.update.failed",
  unsupported: "ws.update.environment",
  current: "ws.update.current",
  idle: "ws.update.checkAvailable",
};

const HINTS = {
  installing: "ws.update.installingHint",
  cancelling: "ws.update.cancellingHint",
  checking: "ws.update.checkingHint",
  downloading: "ws.update.backgroundHint",
  available: "ws.update.availableHint",
  current: "ws.update.currentHint",
  idle: "ws.update.idleHint",
} as const satisfies Partial<Record<Phase, MessageKey>>;

function hintText(phase: Phase, { snapshot, restartGate }: UpdateDialogProps): string {
  const { update } = snapshot;
  switch (phase) {
    case "confirm": {
      const n = restartGate?.count;
      if (n === undefined) return translate("ws.update.unknownActivity");
      return n > 0 ? translate("ws.update.active", { n }) : translate("ws.update.inactive");
    }
    case "downloaded":
      return translate("ws.update.readyHint", { version: update.status === "downloaded" ? update.version : "" });
    case "error":
      return translate(updateErrorHint(snapshot) ?? "ws.update.checkFailed");
    case "unsupported": {
      const isDevelopment = update.status === "unsupported" && update.reason === "unpackaged";
      return translate(isDevelopment ? "ws.update.dev" : "ws.update.unsupported");
    }
    default:
      return translate(HINTS[phase]);
  }
}

/** Versions and the last error, to send to somebody who helps. */
function updateDiagnostics(version: Partial<VersionInfo> | undefined, update: UpdateState): string {
  const { ostrel = "unknown", engine = "unknown", engineOwned, platform, arch, shell } = version ?? {};
  const management = engineOwned === undefined ? "unknown" : engineOwned ? "ostrel-managed" : "external";
  const lines = [
    `Ostrel: ${ostrel}`,
    `Engine: ${engine}`,
    `Engine management: ${management}`,
    platform && `Platform: ${[platform, arch].filter(Boolean).join(" / ")}`,
    shell && `Shell: ${shell}`,
    update.status === "error" && update.code && `Update error: ${update.code}`,
  ];
  return lines.filter(Boolean).join("\n");
}

/** All about the application's version: what is new, the way to it, and what to copy when it fails. */
export function UpdateDialog(props: UpdateDialogProps) {
  const { snapshot, version, details, restartGate, onClose, onEngineDetails } = props;
  const { update, userError } = snapshot;
  const phase = phaseOf(props);
  const title =
    phase === "available"
      ? translate("ws.update.available", { version: details?.version ?? "" })
      : translate(TITLES[phase]);
  const hasNotes =
    !restartGate &&
    (["available", "downloading", "cancelling", "downloaded"].includes(update.status) ||
      (update.status === "error" && userError !== undefined && userError !== "check"));
  const diagnostics = updateDiagnostics(version, update);
  const isForeignEngine = version?.engineOwned === false || Boolean(version?.adoptionRefusal);
  return (
    <Dialog
      title={
        <span className="update-title">
          <BrandMark size={32} />
          {translate("ws.update.title")}
        </span>
      }
      description={`Orvane Ostrel · ${version?.ostrel ?? translate("ws.loading")}`}
      closeLabel={translate("ws.update.close")}
      className="update-dialog"
      data-testid="update-dialog"
      data-phase={phase}
      width={480}
      // A press beside the dialog must not take the focus from "Keep working" either.
      backdrop={{ onMouseDown: (event) => restartGate?.isNew && event.preventDefault() }}
      onClose={onClose}
      actions={
        <>
          {MAKER_NOTICE && <small className="update-notice">{MAKER_NOTICE}</small>}
          <UpdateActions {...props} phase={phase} />
        </>
      }
    >
      <BetaUpdateSwitch installing={phase === "installing"} />
      <div>
        <strong role="status">{title}</strong>
        <p className="muted">{hintText(phase, props)}</p>
      </div>
      {(update.status === "downloading" || update.status === "cancelling") && <Transfer update={update} />}
      {hasNotes && details?.releaseNotes && (
        <section className="update-notes">
          <h3>{translate("ws.update.release", { version: details.version })}</h3>
          <Suspense fallback={<p className="update-plain">{details.releaseNotes}</p>}>
            <ReleaseNotes text={details.releaseNotes} />
          </Suspense>
        </section>
      )}
      <Disclosure summary={translate("ws.update.diagnostics")}>
        <pre className="mono">{diagnostics}</pre>
        <p className="update-copy">
          <CopyButton
            key={diagnostics}
            text={diagnostics}
            label={translate("ws.update.copy")}
            copiedLabel={translate("ws.update.copied")}
            failedLabel={translate("ws.update.copyFailed")}
            showLabel
            tip={translate("ws.update.copyTitle")}
          />
          {isForeignEngine && onEngineDetails && (
            <Button size="s" onClick={onEngineDetails}>
              {translate("ws.update.engine")}
            </Button>
          )}
        </p>
      </Disclosure>
    </Dialog>
  );
}

function Transfer({ update }: { readonly update: Extract<UpdateState, { status: "downloading" | "cancelling" }> }) {
  const { percent } = update;
  const speed = formatDownloadSpeed(update);
  const isConnecting = percent === undefined && speed === undefined;
  const size = formatTransferredBytes(update);
  return (
    <div className="update-transfer">
      <p>
        <Spinner />
        <span className="grow num">
          {size ?? translate(isConnecting ? "ws.update.connecting" : "ws.update.downloadProgress")}
        </span>
        {speed && <span className="num muted">{speed}</span>}
        {percent !== undefined && <b className="num">{Math.floor(percent)}%</b>}
      </p>
      <Progress label={translate("ws.update.progress")} percent={percent} />
    </div>
  );
}

/** Each step brings other buttons under the pointer: the second half of a double click isn't meant for them. */
const onFirstClick =
  (act: () => void) =>
  ({ detail }: { readonly detail: number }): void => {
    if (detail <= 1) act();
  };

/** `moveFocus` ignores a second Enter, which was meant for the button before. */
const takeFocus = (button: HTMLElement | null) => {
  if (button) moveFocus(button);
};

function UpdateActions(props: UpdateDialogProps & { readonly phase: Phase }) {
  const { phase, snapshot, restartGate, activityPending, canCancel, onClose } = props;
  const { update, pending, userError } = snapshot;
  if (phase === "confirm" && restartGate) {
    return (
      <>
        <Button key="keep" ref={takeFocus} onClick={props.onKeepWorking}>
          {translate("ws.update.keepWorking")}
        </Button>
        <Button
          key="restart"
          tone="primary"
          data-testid="update-restart"
          disabledReason={restartGate.isNew ? translate("ws.update.confirm") : undefined}
          onClick={props.onConfirmInstall}
        >
          {translate("ws.update.restartAnyway")}
        </Button>
      </>
    );
  }
  const isTransferring = update.status === "downloading" || phase === "cancelling";
  const canClose = ["downloading", "downloaded", "installing", "unsupported"].includes(phase);
  const isBusy = Boolean(pending) || phase === "checking" || activityPending;
  const retry = () => {
    if (userError === "install") return props.onRequestInstall();
    if (userError === "cancel") return props.onCancel();
    return userError === "download" ? props.onDownload() : props.onCheck();
  };
  const act = () => {
    if (phase === "downloaded") return props.onRequestInstall();
    if (phase === "available") return props.onDownload();
    return phase === "error" ? retry() : props.onCheck();
  };
  const label = (): MessageKey => {
    if (phase === "installing") return "ws.update.prepare";
    if (activityPending) return "ws.update.activity";
    if (phase === "checking") return "ws.update.checkBusy";
    if (phase === "downloaded") return "ws.update.install";
    if (phase === "available") return "ws.update.download";
    return phase === "error" ? "ws.retry" : "ws.update.check";
  };
  return (
    <>
      {update.status === "downloading" && canCancel && phase !== "cancelling" && (
        <Button onClick={onFirstClick(props.onCancel)}>{translate("ws.update.cancelDownload")}</Button>
      )}
      {canClose && (
        <Button onClick={onFirstClick(onClose)}>
          {translate(phase === "downloading" ? "ws.update.background" : "ws.close")}
        </Button>
      )}
      {phase === "cancelling" && <Button disabled>{translate("ws.update.cancelBusy")}</Button>}
      {phase !== "unsupported" && !isTransferring && (
        <Button tone="primary" data-testid="update-action" busy={isBusy} onClick={onFirstClick(act)}>
          {translate(label())}
        </Button>
      )}
    </>
  );
}
