import { Code, Eye } from "lucide-react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import type { MarkdownMode } from "../preview/records";

export interface MarkdownModeToggleProps {
  readonly mode: MarkdownMode;
  readonly onChange: (mode: MarkdownMode) => void;
}

export function MarkdownModeToggle({ mode, onChange }: MarkdownModeToggleProps) {
  const isRendered = mode === "preview";
  const label = translate(isRendered ? "preview.markdown.showSource" : "preview.markdown.showPreview");
  const Icon = isRendered ? Code : Eye;
  return (
    <Button
      tone="quiet"
      size="s"
      icon
      aria-label={label}
      tip={label}
      data-mode={mode}
      onClick={() => onChange(isRendered ? "source" : "preview")}
    >
      <Icon className="i i-s" aria-hidden="true" />
    </Button>
  );
}
