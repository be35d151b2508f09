import type { WorkflowRun } from "@ostrel/protocol/workflow";
import { ArrowLeftRight } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { joinPhrases } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { Menu, MenuItem } from "../../ui/Menu";
import { workflowStatusLabel } from "../model/labels";
import "./pieces.css";

export interface WorkflowRunPickerProps {
  readonly runs: readonly WorkflowRun[];
  readonly selectedID: string | undefined;
  readonly onSelect: (runID: string) => void;
  readonly testID?: string | undefined;
  readonly label?: string | undefined;
  readonly statusLabel?: ((run: WorkflowRun) => string) | undefined;
}

/** Switches between the runs of a conversation; a single one needs no choice. */
export function WorkflowRunPicker(props: WorkflowRunPickerProps) {
  useLocale();
  const { runs, selectedID, onSelect, testID = "workflow-run-picker", label = translate("wb.workflow.switch") } = props;
  const { statusLabel = (run: WorkflowRun) => workflowStatusLabel(run.status) } = props;
  const trigger = useRef<HTMLButtonElement>(null);
  const choices = JSON.stringify([selectedID, runs.map(({ id }) => id)]);
  const [openFor, setOpenFor] = useState<string>();
  // Another choice than the one that it was opened for closes the menu.
  const isOpen = openFor === choices && runs.length > 1;
  useEffect(() => {
    if (isOpen) document.activeElement?.scrollIntoView({ block: "nearest" });
  }, [isOpen]);
  if (runs.length < 2) return null;
  return (
    <>
      <Button
        ref={trigger}
        tone="quiet"
        icon
        aria-label={label}
        tip={label}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        data-testid={testID}
        onClick={() => setOpenFor(isOpen ? undefined : choices)}
        onKeyDown={(event) => {
          if (event.key !== "ArrowDown" || isOpen) return;
          event.preventDefault();
          setOpenFor(choices);
        }}
      >
        <ArrowLeftRight className="i" />
      </Button>
      {isOpen && (
        <Menu
          label={translate("wb.workflow.sessionRuns")}
          triggerRef={trigger}
          align="end"
          className="workflow-run-menu"
          data-testid={`${testID}-menu`}
          data-ostrel-menu="workflow"
          onClose={() => setOpenFor(undefined)}
        >
          {runs.map((run) => (
            <MenuItem
              key={run.id}
              checked={run.id === selectedID}
              aria-label={joinPhrases([run.title, statusLabel(run)])}
              hint={statusLabel(run)}
              onSelect={() => onSelect(run.id)}
            >
              <span className="cut">{run.title}</span>
            </MenuItem>
          ))}
        </Menu>
      )}
    </>
  );
}
