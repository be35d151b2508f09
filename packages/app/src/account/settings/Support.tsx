import { BookOpen, Bug, CreditCard, ExternalLink, Info } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { refreshAuthStatus, useAuthStatus } from "../../runtime/account/authStatus";
import { useOptionalRuntime, useRuntimeBoot } from "../../runtime/provider/hooks";
import { getDesktopBridge, openExternalLink } from "../../util/bridge";
import { EngineError } from "../../util/engineHttp";
import { LOGIN_DEPLOYMENT_DOCS_URL, PRICING_PAGE_URL } from "../../util/site";
import { isSignedIn } from "../menu/accountStatus";
import { FeedbackDialog } from "./FeedbackDialog";
import { collectFeedbackVersions, composeFeedbackContent, type FeedbackVersions, submitFeedback } from "./feedback";
import "./Support.css";

const NO_VERSIONS: FeedbackVersions = {};

export interface SupportSectionProps {
  readonly feedbackOpen: boolean;
  readonly onFeedbackOpenChange: (open: boolean) => void;
  readonly onOpenLogin?: (() => void) | undefined;
}

/** The application's version as the host tells it. */
function useOstrelVersion(): string | undefined {
  const [version, setVersion] = useState<string>();
  useEffect(() => {
    let isWanted = true;
    getDesktopBridge()
      ?.getVersion?.()
      .then(
        ({ ostrel }) => isWanted && setVersion(ostrel?.trim() || undefined),
        // Without an answer the version isn't shown.
        () => {},
      );
    return () => {
      isWanted = false;
    };
  }, []);
  return version;
}

/** Help, a way to report a problem, and the version. */
export function SupportSection({ feedbackOpen, onFeedbackOpenChange, onOpenLogin }: SupportSectionProps) {
  const runtime = useOptionalRuntime();
  const { directory } = useRuntimeBoot();
  const isReady = isSignedIn(useAuthStatus(directory));
  const version = useOstrelVersion();
  const reportRef = useRef<HTMLButtonElement>(null);
  const [versions, setVersions] = useState(NO_VERSIONS);
  const [isCollecting, setCollecting] = useState(false);

  useEffect(() => {
    if (runtime) void refreshAuthStatus(runtime.api, directory);
  }, [runtime, directory]);

  useEffect(() => {
    if (!feedbackOpen || !runtime) return;
    let isWanted = true;
    setCollecting(true);
    void collectFeedbackVersions(runtime, getDesktopBridge()?.getVersion).then((known) => {
      if (!isWanted) return;
      setVersions(known);
      setCollecting(false);
    });
    return () => {
      isWanted = false;
    };
  }, [feedbackOpen, runtime]);

  const submit = async (text: string, signal: AbortSignal) => {
    if (!runtime) throw new EngineError("unreachable", "No runtime");
    try {
      await submitFeedback(runtime, directory, composeFeedbackContent(text, versions), signal);
    } catch (error) {
      // The sign-in may have ended meanwhile.
      const isSignedOut = error instanceof EngineError && error.status === 401;
      if (isSignedOut) void refreshAuthStatus(runtime.api, directory);
      throw error;
    }
  };

  return (
    <div className="support">
      {LOGIN_DEPLOYMENT_DOCS_URL && (
        <SupportLink
          icon={<BookOpen className="i" />}
          label={translate("acct.help")}
          hint={translate("settings.helpHint")}
          url={LOGIN_DEPLOYMENT_DOCS_URL}
        />
      )}
      {PRICING_PAGE_URL && (
        <SupportLink icon={<CreditCard className="i" />} label={translate("settings.pricing")} url={PRICING_PAGE_URL} />
      )}
      <button
        ref={reportRef}
        type="button"
        className="support-row"
        data-testid="support-report"
        disabled={!runtime || (!isReady && !onOpenLogin)}
        onClick={() => (isReady ? onFeedbackOpenChange(true) : onOpenLogin?.())}
      >
        <Bug className="i" />
        <span className="grow">
          {translate("acct.bug")}
          <small>{translate(isReady ? "acct.bugHint" : "acct.bugLogin")}</small>
        </span>
      </button>
      {version && (
        <p className="support-row">
          <Info className="i" />
          <span className="grow">{translate("tb.about")}</span>
          <span className="muted num">v{version}</span>
        </p>
      )}
      {feedbackOpen && (
        <FeedbackDialog
          returnFocusRef={reportRef}
          versions={versions}
          versionLoading={isCollecting}
          onSubmit={submit}
          onClose={() => onFeedbackOpenChange(false)}
        />
      )}
    </div>
  );
}

interface SupportLinkProps {
  readonly label: string;
  readonly hint?: string;
  readonly url: string;
  readonly icon: ReactNode;
}

function SupportLink({ label, hint, url, icon }: SupportLinkProps) {
  const [hasFailed, setFailed] = useState(false);
  const open = async () => {
    setFailed(false);
    await openExternalLink(url).catch(() => setFailed(true));
  };
  return (
    <>
      <button type="button" className="support-row" onClick={() => void open()}>
        {icon}
        <span className="grow">
          {label}
          {hint && <small>{hint}</small>}
        </span>
        <ExternalLink className="i i-s" />
      </button>
      {hasFailed && <p role="status">{translate("settings.externalLinkFailed")}</p>}
    </>
  );
}
