import type { BrowserMcpReadinessSnapshot } from "@ostrel/protocol/bridge";
import { ArrowLeft, ArrowRight, ExternalLink, MessageSquarePlus, MousePointer2, RotateCw, X } from "lucide-react";
import { type RefObject, useEffect, useId, useRef, useState } from "react";
import { subscribeBrowserUseActivity } from "../../activity/model/browserActivity";
import type { MessageKey } from "../../i18n/catalogue";
import { resolveMessage, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { BrandMark } from "../../ui/brand/BrandMark";
import { useLatest, useStoreValue } from "../../ui/hooks";
import { Empty } from "../../ui/Progress";
import { Spinner } from "../../ui/StateMark";
import { bumpPerformanceAuditCount } from "../../util/audit";
import { getDesktopBridge, openExternalLink } from "../../util/bridge";
import { withLeavingKey } from "../leavingKey";
import { normalizeBrowserAddress } from "./address";
import { type AgentOverlay, browserActivityText, createAgentOverlay } from "./agentPointer";
import { BrowserAnnotationLayer } from "./annotation";
import { BrowserZoomControls } from "./BrowserZoomControls";
import { type BrowserSession, type BrowserState, createBrowserSession } from "./browserSession";
import { createGuestElement, hasGuestElements } from "./guestElement";
import "./BrowserPane.css";

export interface BrowserPaneProps {
  readonly browserID: string;
  /** On show. */
  readonly active: boolean;
  readonly sessionID: string;
  readonly navigationRequest?: { readonly id: number; readonly url: string } | undefined;
  readonly onTitleChange: (title: string, titleKey?: MessageKey) => void;
  readonly onURLChange: (url: string) => void;
  readonly onShown: () => void;
}

/** A small web browser, for the user and for the agent. */
export default function BrowserPane(props: BrowserPaneProps) {
  useLocale();
  const { browserID, active, sessionID, navigationRequest, onTitleChange, onShown } = props;
  const latest = useLatest(props);
  const [session] = useState(() =>
    createBrowserSession({
      browserID,
      sessionID,
      bridge: getDesktopBridge(),
      hasGuests: hasGuestElements(),
      firstURL: normalizeBrowserAddress(navigationRequest?.url ?? ""),
      onURLChange: (url) => latest.current.onURLChange(url),
    }),
  );
  const state = useStoreValue(session.state);
  const stage = useRef<HTMLDivElement>(null);
  const overlay = useAgentOverlay(session, browserID, active, stage);
  const [annotating, setAnnotating] = useState<"picking" | "writing">();
  const endAnnotating = () => setAnnotating(undefined);
  /** Ends the picking: the place isn't there any more. What is being written about it stays: any edit changes the page. */
  const notePageChange = () => setAnnotating((now) => (now === "writing" ? now : undefined));

  const requestID = navigationRequest?.id;
  useEffect(() => {
    const request = latest.current.navigationRequest;
    if (requestID !== undefined && request) session.open(request.url);
  }, [session, requestID, latest]);
  useEffect(() => session.setActive(active), [session, active]);
  useEffect(() => session.setSessionID(sessionID), [session, sessionID]);
  useEffect(() => {
    if (active) onShown();
  }, [active, onShown]);

  const { title, pageURL, hasPage, isLoading, guestFailure, isActiveConfirmed, generation } = state;
  const titleKey = typeof title === "string" ? (title === "" ? "wb.browser.newTab" : undefined) : title.key;
  const titleText = titleKey === "wb.browser.newTab" ? translate(titleKey) : resolveMessage(title);
  useEffect(() => onTitleChange(titleText, titleKey), [onTitleChange, titleText, titleKey]);

  const annotationKey = [active, sessionID, pageURL, generation, isLoading].join("\0");
  const [lastAnnotationKey, setLastAnnotationKey] = useState(annotationKey);
  if (lastAnnotationKey !== annotationKey) {
    setLastAnnotationKey(annotationKey);
    notePageChange();
  }
  const isUsable = active && isActiveConfirmed && hasPage && !isLoading && !guestFailure;
  return (
    <div className="browser-pane" data-testid="browser-pane">
      <BrowserToolbar
        {...props}
        session={session}
        state={state}
        isUsable={isUsable}
        isAnnotating={annotating !== undefined}
        onAnnotatingChange={(isAnnotating) => setAnnotating(isAnnotating ? "picking" : undefined)}
        onZoom={notePageChange}
      />
      <AutomationStatus isRegistered={state.isRegistered} />
      <div ref={stage} className="browser-stage" data-interaction-ready={(active && isActiveConfirmed) || undefined}>
        <PageView session={session} state={state} name={titleText} />
        {!hasPage && <Empty title={translate("wb.browser.start")}>{translate("wb.browser.enterURL")}</Empty>}
        {isLoading && (
          <div className="browser-loading" role="status" aria-label={translate("wb.browser.loading")}>
            <BrandMark size={20} busy />
          </div>
        )}
        <PageFailure session={session} state={state} />
        {(annotating === "writing" || (annotating && isUsable)) && (
          <BrowserAnnotationLayer
            browserID={browserID}
            sessionID={sessionID}
            url={pageURL}
            onPicked={() => setAnnotating("writing")}
            onResized={notePageChange}
            onClose={endAnnotating}
            onAdded={endAnnotating}
          />
        )}
        {active && <AgentActivity overlay={overlay} />}
      </div>
    </div>
  );
}

interface ToolbarProps extends BrowserPaneProps {
  readonly session: BrowserSession;
  readonly state: BrowserState;
  /** The host can act on the page that is on show. */
  readonly isUsable: boolean;
  readonly isAnnotating: boolean;
  readonly onAnnotatingChange: (isAnnotating: boolean) => void;
  readonly onZoom: () => void;
}

function BrowserToolbar(props: ToolbarProps) {
  const { browserID, sessionID, session, state, isUsable, isAnnotating, onAnnotatingChange, onZoom } = props;
  const { address, pageURL, hasPage, isLoading, canGoBack, canGoForward } = state;
  const bridge = getDesktopBridge();
  const hasGuests = hasGuestElements();
  const fieldID = useId();
  /** The address that the user has clicked into or is editing. The first click into any other one selects it whole. */
  const entered = useRef<string>(undefined);
  const openOutside = () => {
    const url = normalizeBrowserAddress(address);
    // The host says by itself why it refuses an address.
    if (url !== "") openExternalLink(url).catch(() => {});
  };
  const reloadLabel = translate(isLoading ? "wb.browser.stop" : "wb.browser.reload");
  return (
    <form
      className="browser-toolbar"
      onSubmit={(event) => {
        event.preventDefault();
        session.navigate(address);
        entered.current = undefined;
        // A new tab shows its page only once this has been drawn.
        queueMicrotask(session.focusPage);
      }}
    >
      <Button
        tone="quiet"
        icon
        aria-label={translate("wb.browser.back")}
        disabled={!hasGuests || !canGoBack}
        onClick={session.goBack}
      >
        <ArrowLeft className="i" aria-hidden="true" />
      </Button>
      <Button
        tone="quiet"
        icon
        aria-label={translate("wb.browser.forward")}
        disabled={!hasGuests || !canGoForward}
        onClick={session.goForward}
      >
        <ArrowRight className="i" aria-hidden="true" />
      </Button>
      <Button tone="quiet" icon aria-label={reloadLabel} disabled={!hasPage} onClick={session.reloadOrStop}>
        {isLoading ? <X className="i" aria-hidden="true" /> : <RotateCw className="i" aria-hidden="true" />}
      </Button>
      <label className="sr" htmlFor={fieldID}>
        {translate("wb.browser.address")}
      </label>
      <input
        id={fieldID}
        className="field"
        type="text"
        inputMode="url"
        spellCheck={false}
        autoCapitalize="off"
        autoCorrect="off"
        autoComplete="off"
        placeholder={translate("wb.browser.placeholder")}
        value={address}
        onChange={({ currentTarget: { value } }) => {
          session.setAddress(value);
          entered.current = value;
        }}
        onFocus={(event) => event.currentTarget.select()}
        onClick={({ currentTarget: field }) => {
          if (entered.current !== address && field.selectionStart === field.selectionEnd) field.select();
          entered.current = address;
        }}
        onBlur={session.leaveAddress}
      />
      {hasGuests && bridge?.browserZoom && (
        <BrowserZoomControls browserID={browserID} url={pageURL} enabled={isUsable} onChange={onZoom} />
      )}
      {hasGuests && bridge?.browserAnnotate && (
        <Button
          tone="quiet"
          pressed={isAnnotating}
          aria-label={translate("wb.browser.annotation.title")}
          tip={translate("wb.browser.annotation.title")}
          disabled={!isUsable || sessionID === ""}
          onClick={() => onAnnotatingChange(!isAnnotating)}
        >
          <MessageSquarePlus className="i" aria-hidden="true" />
          <span className="browser-wide">
            {translate(isAnnotating ? "wb.browser.annotation.exit" : "wb.browser.annotation.short")}
          </span>
        </Button>
      )}
      <Button
        tone="quiet"
        icon
        aria-label={translate("wb.browser.external")}
        tip={translate("wb.browser.external")}
        disabled={address.trim() === ""}
        onClick={openOutside}
      >
        <ExternalLink className="i" aria-hidden="true" />
      </Button>
    </form>
  );
}

/** The web view, or a plain frame where the pages run without the desktop shell. */
function PageView(props: { readonly session: BrowserSession; readonly state: BrowserState; readonly name: string }) {
  const { session, state } = props;
  const place = useRef<HTMLDivElement>(null);
  const { generation, frame, hasPage } = state;
  const name = withLeavingKey(props.name);
  // Each generation has a web view of its own.
  useEffect(() => {
    const guest = createGuestElement();
    if (!guest || !place.current) return undefined;
    place.current.append(guest);
    const detach = session.attach(guest);
    return () => {
      detach();
      guest.remove();
    };
  }, [session, generation]);
  // The web view of a new generation has no name yet.
  useEffect(() => place.current?.firstElementChild?.setAttribute("aria-label", name), [name, generation]);
  if (hasGuestElements()) return <div ref={place} className="browser-guest" hidden={!hasPage} />;
  if (frame.url === "") return null;
  return (
    <iframe
      key={frame.revision}
      className="browser-guest"
      title={frame.url}
      src={frame.url}
      sandbox="allow-forms allow-popups allow-same-origin allow-scripts"
      onLoad={session.frameLoaded}
      onError={session.frameFailed}
    />
  );
}

function PageFailure({ session, state }: { readonly session: BrowserSession; readonly state: BrowserState }) {
  const { guestFailure, pageError } = state;
  const text = guestFailure ?? pageError;
  if (!text) return null;
  return (
    <div className="browser-failure" role="alert">
      <strong>{translate(guestFailure ? "wb.browser.guestUnavailable" : "wb.browser.pageUnavailable")}</strong>
      <p>{resolveMessage(text)}</p>
      <Button onClick={session.retry}>{translate("wb.browser.retry")}</Button>
    </div>
  );
}

const READINESS_TEXTS: Partial<Record<string, MessageKey>> = {
  preparing: "wb.browser.preparing",
  unsupported: "wb.browser.unsupported",
};

/** Whether the agent can drive the browser. */
function AutomationStatus({ isRegistered }: { readonly isRegistered: boolean }) {
  const [readiness, setReadiness] = useState<BrowserMcpReadinessSnapshot>();
  useEffect(() => {
    const bridge = getDesktopBridge();
    let isWanted = true;
    let hasEvent = false;
    const stop = bridge?.onBrowserMcpState?.((snapshot) => {
      hasEvent = true;
      setReadiness(snapshot);
    });
    // An event that came first is newer than this answer. Without an answer no state is shown.
    bridge?.getBrowserMcpState?.().then(
      (snapshot) => isWanted && !hasEvent && setReadiness(snapshot),
      () => {},
    );
    return () => {
      isWanted = false;
      stop?.();
    };
  }, []);
  const status = readiness?.status;
  return (
    <>
      <span className="sr" role="status">
        {translate(isRegistered ? "wb.browser.ready" : "wb.browser.notReady")}
      </span>
      {status !== undefined && status !== "ready" && (
        <p className="browser-automation" role="status">
          {status === "preparing" && <Spinner />}
          {translate(READINESS_TEXTS[status] ?? "wb.browser.connectionFailed")}
          {status === "error" && (
            <Button
              size="s"
              aria-label={translate("wb.browser.retryAutomation")}
              tip={translate("wb.browser.retryConnection")}
              onClick={() => {
                // The outcome of the retry comes as an event.
                getDesktopBridge()
                  ?.retryBrowserMcp?.()
                  .catch(() => {});
              }}
            >
              <RotateCw className="i i-s" aria-hidden="true" />
            </Button>
          )}
        </p>
      )}
    </>
  );
}

function useAgentOverlay(
  session: BrowserSession,
  browserID: string,
  active: boolean,
  stage: RefObject<HTMLElement | null>,
): AgentOverlay {
  const [overlay] = useState(() =>
    createAgentOverlay({
      stageSize: () => stage.current?.getBoundingClientRect(),
      onFrame: () => bumpPerformanceAuditCount("browserPointerFrames", browserID),
    }),
  );
  useEffect(() => {
    if (!active) return undefined;
    const stop = subscribeBrowserUseActivity(browserID, (activity) => {
      const { request, phase } = activity;
      bumpPerformanceAuditCount("browserVisualUpdates", browserID);
      if (request.action === "navigate") {
        session.noteAgentNavigation(phase === "start" ? request.url : undefined, phase === "start");
      }
      overlay.show(activity);
    });
    return () => {
      stop();
      overlay.reset();
    };
  }, [overlay, session, browserID, active]);
  return overlay;
}

function AgentActivity({ overlay }: { readonly overlay: AgentOverlay }) {
  const { activity, pointer, trail } = useStoreValue(overlay.state);
  return (
    <div className="agent-overlay" aria-live="polite">
      {trail.map(({ x, y }, index) => {
        const share = (index + 1) / trail.length;
        return (
          <span
            key={`${x}:${y}`}
            className="agent-trail"
            style={{ left: x, top: y, opacity: share * 0.38, scale: 0.55 + share * 0.45 }}
          />
        );
      })}
      {pointer.visible && (
        <span className="agent-pointer" style={{ left: pointer.x, top: pointer.y }} aria-hidden="true">
          {pointer.ripples > 0 && <span key={pointer.ripples} className="agent-ripple" />}
          <MousePointer2 className="i i-l" />
        </span>
      )}
      {activity && (
        <p className="agent-status" data-phase={activity.phase}>
          {activity.phase === "start" && <Spinner />}
          {browserActivityText(activity)}
        </p>
      )}
    </div>
  );
}
