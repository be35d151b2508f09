import { Component, type ErrorInfo, Fragment, type ReactNode } from "react";
import { reportClientError } from "../util/diagnostics";
import { Button } from "./Button";
import "./FeatureErrorBoundary.css";

export interface FeatureErrorBoundaryProps {
  /** Names the area in the card and in the log. */
  name?: string | undefined;
  /** The area is the whole window: only a reload can help. */
  reloadOnRetry?: boolean | undefined;
  onRetry?: (() => void) | undefined;
  /** Leaves the area; the card then offers "Back". */
  onDismiss?: (() => void) | undefined;
  /** Shown instead of the card. */
  fallback?: ReactNode;
  /** A change clears the error. */
  resetKey?: unknown;
  children: ReactNode;
}

interface BoundaryState {
  error: Error | undefined;
  retryRevision: number;
  confirmReload: boolean;
  english: boolean;
  resetKey: unknown;
}

const CHUNK_LOAD_MESSAGES = [
  /^Loading chunk \S+ failed[.\n]/,
  /^Failed to fetch dynamically imported module(?::|$)/,
  /^Importing a module script failed\.?$/,
  /^Unable to preload CSS for /,
];

/** True when a piece of the interface's own code couldn't be loaded. */
export function isChunkLoadError(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  return error.name === "ChunkLoadError" || CHUNK_LOAD_MESSAGES.some((pattern) => pattern.test(error.message));
}

// The card must show even where the catalogue itself is what failed, so it brings its own texts.
const TEXTS = {
  "zh-CN": {
    resources: "界面资源未加载",
    problem: "显示遇到问题",
    named: (name: string) => `${name}暂时无法显示`,
    unnamed: "这个区域暂时无法显示",
    resourcesDetail: "界面资源加载失败，可重新加载窗口后再试。",
    problemDetail: "可以重试此区域，或返回后查看其他内容。",
    reloadWarning: "重新加载会刷新整个窗口，请先保留未发送的内容。",
    reload: "重新加载",
    retry: "重试",
    back: "返回",
    confirm: "确认重新加载",
    cancel: "取消",
  },
  en: {
    resources: "Interface resources did not load",
    problem: "Display problem",
    named: (name: string) => `${name} is temporarily unavailable`,
    unnamed: "This area is temporarily unavailable",
    resourcesDetail: "Interface resources could not be loaded. Reload the window to try again.",
    problemDetail: "Retry this area, or go back to view other content.",
    reloadWarning: "Reloading refreshes the entire window. Preserve unsent content first.",
    reload: "Reload",
    retry: "Retry",
    back: "Back",
    confirm: "Confirm reload",
    cancel: "Cancel",
  },
};

const isEnglishPage = (): boolean => document.documentElement.lang === "en";

/** Keeps a failure while drawing one area inside that area, and offers the way out that fits it. */
export class FeatureErrorBoundary extends Component<FeatureErrorBoundaryProps, BoundaryState> {
  override state: BoundaryState = {
    error: undefined,
    retryRevision: 0,
    confirmReload: false,
    english: false,
    resetKey: this.props.resetKey,
  };
  private languageChanges: MutationObserver | undefined;

  static getDerivedStateFromError(thrown: unknown): Partial<BoundaryState> {
    const error = thrown instanceof Error ? thrown : new Error(String(thrown));
    return { error, retryRevision: 0, confirmReload: false, english: isEnglishPage() };
  }

  static getDerivedStateFromProps(
    props: FeatureErrorBoundaryProps,
    state: BoundaryState,
  ): Partial<BoundaryState> | null {
    if (Object.is(props.resetKey, state.resetKey)) return null;
    if (!state.error) return { resetKey: props.resetKey };
    return {
      resetKey: props.resetKey,
      error: undefined,
      retryRevision: state.retryRevision + 1,
      confirmReload: false,
    };
  }

  override componentDidCatch(thrown: unknown, info: ErrorInfo): void {
    reportClientError("renderer.error", "JS_ERROR");
    console.error(`[Ostrel] ${this.logName()} crashed`, thrown, info.componentStack);
  }

  override componentDidUpdate(): void {
    if (!this.state.error) {
      this.stopWatchingLanguage();
    } else if (!this.languageChanges) {
      this.languageChanges = new MutationObserver(() => this.setState({ english: isEnglishPage() }));
      this.languageChanges.observe(document.documentElement, { attributeFilter: ["lang"] });
    }
  }

  override componentDidMount(): void {
    // An error on the very first drawing arrives here without an update.
    this.componentDidUpdate();
  }

  override componentWillUnmount(): void {
    this.stopWatchingLanguage();
  }

  private stopWatchingLanguage(): void {
    this.languageChanges?.disconnect();
    this.languageChanges = undefined;
  }

  private logName(): string {
    return this.props.name ?? "feature";
  }

  private runAction(action: (() => void) | undefined, what: string): void {
    try {
      action?.();
    } catch (error) {
      console.error(`[Ostrel] ${this.logName()} ${what} failed`, error);
    }
  }

  private startAfresh(): void {
    this.setState(({ retryRevision }) => ({
      error: undefined,
      retryRevision: retryRevision + 1,
      confirmReload: false,
    }));
  }

  private retry = (): void => {
    if (isChunkLoadError(this.state.error)) {
      this.setState({ confirmReload: true });
      return;
    }
    this.runAction(this.props.onRetry, "recovery");
    if (this.props.reloadOnRetry) window.location.reload();
    else this.startAfresh();
  };

  private dismiss = (): void => {
    this.startAfresh();
    this.runAction(this.props.onDismiss, "dismiss");
  };

  override render(): ReactNode {
    const { error, retryRevision, confirmReload, english } = this.state;
    const { name, reloadOnRetry, onDismiss, fallback, children } = this.props;
    if (!error) return <Fragment key={retryRevision}>{children}</Fragment>;
    if (fallback !== undefined) return fallback;

    const resources = isChunkLoadError(error);
    const reloads = resources || reloadOnRetry === true;
    const texts = TEXTS[english ? "en" : "zh-CN"];
    return (
      <div className="feature-error-boundary" data-testid="feature-error-boundary" role="alert">
        <div className="feature-error-boundary-content" data-testid="feature-error-boundary-content">
          <span className="feature-error-boundary-status">{resources ? texts.resources : texts.problem}</span>
          <strong>{name ? texts.named(name) : texts.unnamed}</strong>
          <p>{resources ? texts.resourcesDetail : texts.problemDetail}</p>
          {reloads && <p>{texts.reloadWarning}</p>}
          <div className="feature-error-boundary-actions">
            {onDismiss && (
              <Button data-testid="feature-error-boundary-dismiss" onClick={this.dismiss}>
                {texts.back}
              </Button>
            )}
            {confirmReload ? (
              <>
                <Button
                  data-testid="feature-error-boundary-cancel-reload"
                  onClick={() => this.setState({ confirmReload: false })}
                >
                  {texts.cancel}
                </Button>
                <Button
                  tone="primary"
                  data-testid="feature-error-boundary-confirm-reload"
                  onClick={() => window.location.reload()}
                >
                  {texts.confirm}
                </Button>
              </>
            ) : (
              <Button tone="primary" data-testid="feature-error-boundary-retry" onClick={this.retry}>
                {reloads ? texts.reload : texts.retry}
              </Button>
            )}
          </div>
        </div>
      </div>
    );
  }
}
