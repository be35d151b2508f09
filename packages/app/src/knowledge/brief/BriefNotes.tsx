import type { ComponentProps } from "react";
import { translate } from "../../i18n/translate";
import { NoteRedRing, NoteStrike, NoteWave } from "../../ui/sketch/decorations";
import { HandDrawnIcon } from "../../ui/sketch/HandDrawnIcon";
import { seededFraction } from "../../ui/sketch/seededFraction";
import type { ProjectMemoryEntry } from "../memory/projectMemory";
import type { SpecIssue, SpecRequirementItem } from "../spec/overview";

const WEAK_CONFIDENCE = 0.6;

/** A slip of paper, always askew in the same way for the same seed. */
function Note({ seed, sway, style, ...rest }: ComponentProps<"li"> & { readonly seed: string; readonly sway: number }) {
  const tilt = `${((seededFraction(seed) - 0.5) * sway).toFixed(2)}deg`;
  // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard needs a way to its tooltip
  return <li {...rest} className="brief-note" tabIndex={0} style={{ ...style, "--tilt": tilt }} />;
}

export function RequirementNote(props: { readonly item: SpecRequirementItem; readonly issue: SpecIssue | undefined }) {
  const { item, issue } = props;
  const { name, kind, cap, scenarios } = item;
  const kindLabel = translate(`brief.kind.${kind}`);
  return (
    <Note
      seed={name}
      sway={4.4}
      style={{ width: 118 + 15 * scenarios }}
      data-kind={kind}
      data-issue={issue?.severity}
      data-tip={[cap, kindLabel, issue?.message].filter(Boolean).join(" · ")}
    >
      <span className="brief-line muted">
        <HandDrawnIcon name="pin" size={14} />
        {kindLabel}
      </span>
      <b>
        {name}
        {kind === "REMOVED" && <NoteStrike />}
      </b>
      {issue?.severity === "warning" && <NoteWave />}
      {scenarios > 0 && <span className="muted">{translate("brief.note.scenarios", { n: scenarios })}</span>}
      {kind === "REMOVED" && <span className="muted">{translate("brief.note.removed")}</span>}
      {issue?.severity === "error" && <NoteRedRing />}
    </Note>
  );
}

export function MemoryNote({ entry }: { readonly entry: ProjectMemoryEntry }) {
  const { key, category, confidence, content } = entry;
  return (
    <Note seed={key} sway={3.6} data-weak={confidence < WEAK_CONFIDENCE || undefined} data-tip={key}>
      <span className="brief-line muted">
        <span className="grow">{translate(`memory.category.${category}`)}</span>
        {Math.round(confidence * 100)}%
      </span>
      {content}
    </Note>
  );
}
