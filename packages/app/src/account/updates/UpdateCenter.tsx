import type { VersionInfo } from "@ostrel/protocol/bridge";
import { Download } from "lucide-react";
import { type ReactNode, useCallback, useEffect, useRef, useState } from "react";
import { inLanguage, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useOptionalRuntime } from "../../runtime/provider/hooks";
import { SETTLE_MS } from "../../ui/keptFocus";
import { getDesktopBridge } from "../../util/bridge";
import { countBusySessions, type UpdateControlModel, type UpdateStoreSnapshot, useUpdateState } from "./store";
import { TitleBarUpdateControl } from "./TitleBarUpdateControl";
import { type ShownRelease, UpdateDialog, type UpdateDialogProps } from "./UpdateDialog";
import "./UpdateCenter.css";

export interface UpdateCenterProps {
  readonly showEntry?: boolean;
  /** Builds the way to the dialog; the indicator is there only while there is something to tell. */
  readonly renderEntry?: ((openDialog: () => void, indicator: ReactNode) => ReactNode) | undefined;
}

/** The release that the dialog tells of. It stays through errors, and keeps the notes that came first. */
function nextRelease(
  shown: ShownRelease | undefined,
  { update, pending }: UpdateStoreSnapshot,
): ShownRelease | undefined {
  if (update.status === "idle" && !pending) return undefined;
  if (!("version" in update) || update.version === undefined) return shown;
  const { version, releaseNotes } = update;
  const notes = releaseNotes ?? (shown?.version === version ? shown.releaseNotes : undefined);
  return shown?.version === version && shown.releaseNotes === notes ? shown : { version, releaseNotes: notes };
}

/** Looks after the application's updates in a window: the small control and the dialog. */
export function UpdateCenter({ showEntry = true, renderEntry }: UpdateCenterProps) {
  useLocale();
  const runtime = useOptionalRuntime();
  const state = useUpdateState();
  const bridge = getDesktopBridge();
  const [isOpen, setOpen] = useState(false);
  const [versions, setVersions] = useState<Partial<VersionInfo>>();
  const [release, setRelease] = useState<ShownRelease>();
  const [gate, setGate] = useState<UpdateDialogProps["restartGate"]>();
  const [isCounting, setCounting] = useState(false);
  const counts = useRef(0);
  const lastReveal = useRef(state.revealRevision);

  const wanted = nextRelease(release, state);
  if (wanted !== release) setRelease(wanted);

  useEffect(() => {
    if (lastReveal.current === state.revealRevision) return;
    lastReveal.current = state.revealRevision;
    setOpen(true);
  }, [state.revealRevision]);

  useEffect(() => {
    if (!isOpen) return;
    let isWanted = true;
    const read = getDesktopBridge()?.getVersion?.() ?? Promise.reject(new Error("No host"));
    read.then(
      (info) => isWanted && setVersions(info),
      () => {
        const unknown = inLanguage("未知", "unknown");
        if (isWanted) setVersions({ ostrel: unknown, engine: unknown });
      },
    );
    return () => {
      isWanted = false;
    };
  }, [isOpen]);

  useEffect(() => {
    if (!gate?.isNew) return;
    const timer = setTimeout(() => setGate({ ...gate, isNew: false }), SETTLE_MS);
    return () => clearTimeout(timer);
  }, [gate]);

  const openDialog = useCallback(() => setOpen(true), []);
  const close = () => {
    if (gate?.isNew) return;
    counts.current += 1;
    setOpen(false);
    setGate(undefined);
    setCounting(false);
  };
  const requestInstall = async () => {
    if (isCounting || state.pending) return;
    counts.current += 1;
    const mine = counts.current;
    setCounting(true);
    const count = runtime
      ? await countBusySessions(Object.keys(runtime.store.get().instances), runtime.api.sessionStatuses)
      : undefined;
    if (counts.current !== mine) return;
    setCounting(false);
    setGate({ count, isNew: true });
  };

  const indicator = <RailIndicator model={state.model} busy={Boolean(state.pending)} onOpen={openDialog} />;
  const hasIndicator = INDICATED.has(state.model.kind);
  return (
    <>
      {renderEntry ? (
        renderEntry(openDialog, hasIndicator ? indicator : undefined)
      ) : (
        <TitleBarUpdateControl
          visible={showEntry}
          model={state.model}
          dialogOpen={isOpen}
          showDialog={openDialog}
          check={() => {
            openDialog();
            void state.checkForUpdate();
          }}
        />
      )}
      {isOpen && (
        <UpdateDialog
          snapshot={state}
          version={versions}
          details={release}
          restartGate={gate}
          activityPending={isCounting}
          canCancel={Boolean(bridge?.cancelUpdateDownload)}
          onClose={close}
          onCheck={state.checkForUpdate}
          onDownload={state.downloadUpdate}
          onCancel={state.cancelUpdateDownload}
          onRequestInstall={requestInstall}
          onConfirmInstall={() => {
            setGate(undefined);
            void state.installUpdate();
          }}
          onKeepWorking={() => setGate(undefined)}
          // The window of details tells of its own failure.
          onEngineDetails={bridge?.openEngineDetails && (() => void bridge.openEngineDetails?.().catch(() => {}))}
        />
      )}
    </>
  );
}

const INDICATED: ReadonlySet<UpdateControlModel["kind"]> = new Set([
  "available",
  "downloaded",
  "downloading",
  "cancelling",
]);

function updateLabel(model: UpdateControlModel): string {
  switch (model.kind) {
    case "available":
      return translate("update.available", { version: model.version });
    case "downloaded":
      return translate("update.ready", { version: model.version });
    case "downloading":
      return model.percent === undefined
        ? translate("update.downloadingPending")
        : translate("update.downloading", { percent: model.percent });
    case "cancelling":
      return translate("ws.update.cancelling");
    default:
      return translate("ws.update.status");
  }
}

interface RailIndicatorProps {
  readonly model: UpdateControlModel;
  readonly busy: boolean;
  readonly onOpen: () => void;
}

function RailIndicator({ model, busy, onOpen }: RailIndicatorProps) {
  const label = updateLabel(model);
  const isMoving = model.kind === "downloading" || model.kind === "cancelling";
  return (
    <button
      type="button"
      className="rail-btn update-indicator"
      data-testid="update-indicator"
      data-state={model.kind}
      aria-label={label}
      title={label}
      data-rail-tooltip={label}
      aria-busy={busy || isMoving || undefined}
      onClick={onOpen}
    >
      {isMoving ? <span className="spin" aria-hidden="true" /> : <Download className="i i-l" />}
      <span className="update-text cut">{label}</span>
    </button>
  );
}
