import { BUILTIN_KNOWLEDGE_ENDPOINT, DEFAULT_KNOWLEDGE_TOKEN_ENV } from "@ostrel/protocol/knowledge";
import { useEffect, useMemo } from "react";
import { translate, translatePhrase } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { Select } from "../../ui/Choice";
import { Dialog } from "../../ui/Dialog";
import { useStoreValue } from "../../ui/hooks";
import { Notice } from "../../ui/Notice";
import { getDesktopBridge } from "../../util/bridge";
import { pathBaseName } from "../../util/paths";
import { RefreshButton } from "../RefreshButton";
import "./WorkspaceKnowledgeDialog.css";
import { createWorkspaceDefault, isPresentDefault, type WorkspaceDefaultState } from "./workspaceDefault";

export interface WorkspaceKnowledgeDialogProps {
  readonly directory: string;
  readonly onClose: () => void;
  readonly onOpenCredentials: () => void;
}

function connectLabel({ action, confirming }: WorkspaceDefaultState): string {
  if (action === "connect") return translate("ws.wk.connecting");
  return translate(confirming ? "ws.wk.switch" : "ws.wk.setDefault");
}

function presentDefault({ action, status }: WorkspaceDefaultState): string {
  if (action === "status") return translate("ws.wk.loading");
  if (!status) return translate("ws.wk.unavailable");
  return status.projectId ?? translate("ws.wk.unbound");
}

/** Shows and sets the knowledge project that the engine uses in a workspace by default. */
export function WorkspaceKnowledgeDialog(props: WorkspaceKnowledgeDialogProps) {
  const { directory, onClose, onOpenCredentials } = props;
  useLocale();
  const model = useMemo(() => createWorkspaceDefault(directory), [directory]);
  const state = useStoreValue(model);
  const { status, list, selected, action, error, saved, confirming, uncertain } = state;

  useEffect(() => {
    model.refresh();
    const stop = getDesktopBridge()?.onKnowledgeChanged?.((change) => {
      if (change?.kind === "configuration") model.configurationChanged();
    });
    return () => {
      stop?.();
      model.dispose();
    };
  }, [model]);

  const isBusy = action !== undefined;
  const cannotConnect = isBusy || uncertain || !status || !list || selected === "" || isPresentDefault(state);
  return (
    <Dialog
      title={translate("workspace.knowledge")}
      description={
        <>
          <b>{pathBaseName(directory)}</b> {directory}
        </>
      }
      closeLabel={translate("ws.wk.close")}
      className="workspace-knowledge"
      data-testid="workspace-knowledge-dialog"
      width={640}
      onClose={onClose}
      actions={
        <>
          <Button disabled={action === "connect"} onClick={onOpenCredentials}>
            {translate("ws.wk.credentials")}
          </Button>
          <Button
            tone="primary"
            busy={action === "connect"}
            disabled={cannotConnect && action !== "connect"}
            // The second half of a double click hasn't read the question that the first one has raised.
            onClick={({ detail }) => {
              if (detail <= 1) model.connect();
            }}
          >
            {connectLabel(state)}
          </Button>
        </>
      }
    >
      <section>
        <h3>{translate("ws.wk.default")}</h3>
        <p className="workspace-default" aria-busy={action === "status"}>
          <span className="cut grow">{presentDefault(state)}</span>
          <RefreshButton
            label={translate("ws.wk.refresh")}
            busy={action === "status"}
            disabled={isBusy && action !== "status"}
            onClick={model.refresh}
          />
        </p>
        {status?.endpoint !== undefined && status.endpoint !== BUILTIN_KNOWLEDGE_ENDPOINT && (
          <p className="muted">{translate("ws.wk.otherNexil")}</p>
        )}
        {status?.tokenEnv !== undefined && status.tokenEnv !== DEFAULT_KNOWLEDGE_TOKEN_ENV && (
          <p className="muted">{translate("ws.wk.otherToken", { tokenEnv: status.tokenEnv })}</p>
        )}
      </section>
      <section>
        <h3>{translate("ws.wk.project")}</h3>
        <div className="workspace-choice">
          <Select
            label={translate("ws.wk.project")}
            value={selected}
            disabled={isBusy || !list || list.projects.length === 0}
            options={[
              { value: "", label: translate("ws.knowledge.select") },
              ...(list?.projects ?? []).map(({ id, name }) => ({ value: id, label: `${name} · ${id}` })),
            ]}
            onChange={model.select}
          />
          <Button busy={action === "projects"} disabled={isBusy && action !== "projects"} onClick={model.loadProjects}>
            {translate(action === "projects" ? "ws.wk.loadingProjects" : "ws.wk.projects")}
          </Button>
        </div>
        {selected && <code>{selected}</code>}
        {confirming && <p role="alert">{translate("ws.wk.confirm", { current: status?.projectId ?? "", selected })}</p>}
      </section>
      {error && <Notice tone="error" title={translatePhrase(error)} />}
      {saved && <p role="status">{translate("ws.wk.saved")}</p>}
    </Dialog>
  );
}
