import { createContext, type FunctionComponent, useCallback, useContext } from "react";
import { joinLabel, joinList } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useHistoryWindowState } from "../../runtime/history/historyWindows";
import { useRuntime, useStableRuntimeSelector } from "../../runtime/provider/hooks";
import { Button } from "../../ui/Button";
import {
  type AttemptModelMetadata,
  buildAttemptModelMetadata,
  MODEL_STATUS_LABELS,
  REQUEST_STATUS_LABELS,
} from "./modelMetadata";

interface AttemptModelProps {
  readonly directory: string;
  readonly childSessionID?: string | undefined;
  readonly attemptID?: string | undefined;
  readonly started?: boolean | undefined;
}

function useAttemptModelMetadata({ directory, childSessionID, attemptID, started }: AttemptModelProps): {
  readonly metadata: AttemptModelMetadata;
  readonly load: () => void;
} {
  const runtime = useRuntime();
  const sessionID = childSessionID ?? "";
  const history = useHistoryWindowState(directory, sessionID);
  const metadata = useStableRuntimeSelector(
    (state) => {
      const instance = state.instances[directory];
      return buildAttemptModelMetadata({
        attemptID,
        childSessionID,
        started,
        history,
        messages: instance?.messages[sessionID],
        hydrated: instance?.hydrated[sessionID],
        readError: instance?.hydrationErrors[sessionID] !== undefined,
      });
    },
    [directory, sessionID, attemptID, childSessionID, started, history],
  );
  const load = useCallback(() => {
    if (!childSessionID || history.loading) return;
    // The store keeps why it failed, and the view shows that.
    runtime.actions.hydrateSession(directory, childSessionID).catch(() => {});
  }, [runtime, directory, childSessionID, history.loading]);
  return { metadata, load };
}

function AttemptModelMetadataView({
  metadata,
  className,
  onLoad,
}: {
  readonly metadata: AttemptModelMetadata;
  readonly className?: string | undefined;
  readonly onLoad?: (() => void) | undefined;
}) {
  useLocale();
  const { status, coverage, models, requests, assistantCount, missingModelCount } = metadata;
  const names = models.map(({ providerID, modelID }) => `${providerID}/${modelID}`);
  const variants = requests.map((request) =>
    request.status === "recorded" ? (request.variant ?? "") : translate(REQUEST_STATUS_LABELS[request.status]),
  );
  const state = translate(MODEL_STATUS_LABELS[status]);
  const lines = [
    names.length > 0 ? joinLabel(state, joinList(names)) : state,
    models.length > 0 && missingModelCount > 0 && translate("wb.model.partialModels"),
    requests.length > 0 && translate("wb.model.reasoning") + joinList([...new Set(variants)]),
    assistantCount > 0 && translate("wb.model.effort"),
    coverage === "partial" && translate("wb.model.partial"),
    coverage === "unknown" && translate("wb.model.unknown"),
  ].filter((line) => line !== false);
  return (
    <div
      className={className}
      data-testid="workflow-model-metadata"
      data-model-status={status}
      data-model-coverage={coverage}
      data-attempt-id={metadata.attemptID}
      data-child-session-id={metadata.childSessionID}
    >
      {lines.map((line) => (
        <div key={line}>{line}</div>
      ))}
      {onLoad && (status === "not-loaded" || status === "read-error") && (
        <Button
          size="s"
          tone="quiet"
          data-testid="workflow-model-load"
          onClick={(event) => {
            // The row around it opens the step.
            event.stopPropagation();
            onLoad();
          }}
        >
          <span className="sr">{translate("wb.model.loadLabel")}</span>
          <span aria-hidden="true">{translate("wb.model.load")}</span>
        </Button>
      )}
    </div>
  );
}

export interface AttemptModelViewProps extends AttemptModelProps {
  readonly className?: string | undefined;
  readonly showLoadButton?: boolean | undefined;
}

export function LoadingAttemptModelMetadata({ className, showLoadButton = true, ...attempt }: AttemptModelViewProps) {
  const { metadata, load } = useAttemptModelMetadata(attempt);
  return (
    <AttemptModelMetadataView metadata={metadata} className={className} onLoad={showLoadButton ? load : undefined} />
  );
}

/** Without a runtime: says only what the attempt itself tells. */
function StaticAttemptModelMetadata({ className, attemptID, childSessionID, started }: AttemptModelViewProps) {
  const metadata = buildAttemptModelMetadata({ attemptID, childSessionID, started });
  return <AttemptModelMetadataView metadata={metadata} className={className} />;
}

/** Provided by the application root: the view that can load. */
export const AttemptModelViewContext =
  createContext<FunctionComponent<AttemptModelViewProps>>(StaticAttemptModelMetadata);

export function AttemptModelInfo(props: AttemptModelViewProps) {
  const View = useContext(AttemptModelViewContext);
  return <View {...props} />;
}
