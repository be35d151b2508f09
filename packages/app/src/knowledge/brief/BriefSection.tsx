import type { ReactNode } from "react";
import { HandDrawnIcon, type HandDrawnIconName } from "../../ui/sketch/HandDrawnIcon";

export interface BriefSectionProps {
  readonly icon: HandDrawnIconName;
  readonly title: string;
  readonly note: ReactNode;
  readonly children: ReactNode;
}

export function BriefSection({ icon, title, note, children }: BriefSectionProps) {
  return (
    <section className="brief-section" aria-label={title}>
      <h2 className="brief-line">
        <HandDrawnIcon name={icon} size={18} />
        {title}
        <span className="muted">{note}</span>
      </h2>
      {children}
    </section>
  );
}
