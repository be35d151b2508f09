import { useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { WorkflowRunPicker } from "../../workflow/pieces/WorkflowRunPicker";
import { workflowCardPhaseLabel } from "./cardText";
import type { WorkflowCardEntry } from "./lifecycle";
import { WorkflowRunCard } from "./WorkflowRunCard";
import "../composerColumn.css";
import "./WorkflowCards.css";

/** The current workflow above the composer; with several, the one that the user has picked. */
export function WorkflowDock({ entries }: { readonly entries: readonly WorkflowCardEntry[] }) {
  useLocale();
  const [pickedID, pick] = useState<string>();
  const shown = entries.find(({ run }) => run.id === pickedID) ?? entries[0];
  if (!shown) return null;
  const phases = new Map(entries.map(({ run, phase, stale }) => [run.id, stale ? "unknown" : phase]));
  return (
    <section
      className="workflow-dock composer-column"
      aria-label={translate("wb.workflow.current")}
      data-testid="workflow-dock"
      data-run-id={shown.run.id}
      data-phase={shown.phase}
    >
      {entries.length > 1 && (
        <div className="workflow-dock-switch">
          <span data-testid="workflow-dock-count">
            {translate("wb.workflow.currentCount", { count: entries.length })}
          </span>
          <WorkflowRunPicker
            runs={entries.map(({ run }) => run)}
            selectedID={shown.run.id}
            onSelect={pick}
            testID="workflow-dock-picker"
            label={translate("wb.workflow.switchCurrent")}
            statusLabel={(run) => workflowCardPhaseLabel(phases.get(run.id) ?? "unknown", run.status)}
          />
        </div>
      )}
      <WorkflowRunCard key={shown.run.id} entry={shown} variant="dock" />
    </section>
  );
}
