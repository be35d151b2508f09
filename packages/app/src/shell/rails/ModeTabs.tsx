import type { KeyboardEvent } from "react";
import { joinLabel } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import type { WorkspaceMode } from "../../state/activeSession";
import { isComposingKey } from "../../ui/layers";
import { RailIcon } from "./RailIcon";
import "./rails.css";

const MODES = [
  { id: "code", label: "Code", detail: "ws.mode.code" },
  { id: "doc", label: "Doc", detail: "ws.mode.doc" },
] as const;

export interface ModeTabsProps {
  readonly mode: WorkspaceMode;
  readonly onChange: (mode: WorkspaceMode) => void;
}

function modeForKey(key: string, mode: WorkspaceMode): WorkspaceMode | undefined {
  if (key === "Home") return "code";
  if (key === "End") return "doc";
  if (key === "ArrowUp" || key === "ArrowDown") return mode === "code" ? "doc" : "code";
  return undefined;
}

/** Engineering or documents: what the agent is asked for. */
export function ModeTabs({ mode, onChange }: ModeTabsProps) {
  useLocale();
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const next = isComposingKey(event.nativeEvent) ? undefined : modeForKey(event.key, mode);
    if (!next) return;
    event.preventDefault();
    event.stopPropagation();
    onChange(next);
    event.currentTarget.querySelector<HTMLElement>(`[data-testid="ostrel-mode-${next}"]`)?.focus();
  };
  return (
    <div
      className="modes"
      role="tablist"
      aria-orientation="vertical"
      aria-label={translate("ws.mode.switch")}
      data-testid="ostrel-mode-tabs"
      data-mode={mode}
      onKeyDown={onKeyDown}
    >
      {MODES.map(({ id, label, detail }) => (
        <button
          key={id}
          type="button"
          role="tab"
          data-testid={`ostrel-mode-${id}`}
          aria-selected={id === mode}
          aria-label={joinLabel(label, translate(detail))}
          tabIndex={id === mode ? 0 : -1}
          data-rail-tooltip={translate(detail)}
          onClick={() => id !== mode && onChange(id)}
        >
          <RailIcon name={id} selected={id === mode} className="i" />
          {label}
        </button>
      ))}
    </div>
  );
}
