import type { WorkflowDelivery, WorkflowRun } from "@ostrel/protocol/workflow";
import { ChevronRight, FileText } from "lucide-react";
import { useState } from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import type { WorkflowConnection } from "../model/connection";
import { listWorkflowReports, workflowRunScopeKey } from "./deliveries";
import type { ReadArtifact } from "./useDeliveryArtifact";
import { WorkflowDeliveryDialog } from "./WorkflowDeliveryDialog";

const PAGE_SIZE = 12;

export interface WorkflowDeliveriesProps {
  readonly run: WorkflowRun;
  readonly readArtifact: ReadArtifact;
  readonly connection: WorkflowConnection;
}

/** What the steps have reported, to be read one by one. */
export function WorkflowDeliveries({ run, readArtifact, connection }: WorkflowDeliveriesProps) {
  const [isOpen, setOpen] = useState(false);
  const [limit, setLimit] = useState(PAGE_SIZE);
  const [selected, setSelected] = useState<{ readonly artifactID: string; readonly scope: string }>();
  const reports = listWorkflowReports(run);
  const scope = workflowRunScopeKey(run);
  // A result never changes under its id: it can stay open while the run goes on.
  const shown = selected?.scope === scope && reports.find(({ artifactID }) => artifactID === selected.artifactID);
  if (reports.length === 0) return null;
  return (
    <section className="workflow-group" data-testid="workflow-reports">
      <button type="button" className="workflow-group-toggle" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        <b className="cut">{translate("wb.delivery.reports")}</b>
        <span className="muted num">{translate("wb.delivery.count", { count: reports.length })}</span>
        <ChevronRight className="i i-s chev" />
      </button>
      {isOpen && (
        <ul className="workflow-rows">
          {reports.slice(0, limit).map((report) => (
            <li key={report.artifactID}>
              <button
                type="button"
                className="workflow-relation"
                data-tip={report.title}
                onClick={() => setSelected({ artifactID: report.artifactID, scope })}
              >
                <FileText className="i i-s" aria-hidden="true" />
                <span className="cut grow">{report.title}</span>
                <span className="muted">{deliveryKindLabel(report)}</span>
                <ChevronRight className="i i-s" aria-hidden="true" />
              </button>
            </li>
          ))}
        </ul>
      )}
      {isOpen && reports.length > limit && (
        <Button tone="quiet" size="s" onClick={() => setLimit(limit + PAGE_SIZE)}>
          {translate("wb.delivery.more")}
        </Button>
      )}
      {shown && (
        <WorkflowDeliveryDialog
          key={JSON.stringify([scope, shown.artifactID, shown.nodeID])}
          run={run}
          delivery={shown}
          kindLabel={deliveryKindLabel(shown)}
          readArtifact={readArtifact}
          connection={connection}
          onClose={() => setSelected(undefined)}
        />
      )}
    </section>
  );
}

function deliveryKindLabel({ kind }: WorkflowDelivery): string {
  return translate(kind === "final" ? "wb.delivery.final" : "wb.delivery.stage");
}
