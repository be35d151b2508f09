import { Bell, Clock, CodeXml, FileText, LayoutTemplate, type LucideIcon, Network } from "lucide-react";

type RailIconName = "graph" | "recent" | "notif" | "template" | "code" | "doc";

const OUTLINES: Readonly<Record<RailIconName, LucideIcon>> = {
  graph: Network,
  recent: Clock,
  notif: Bell,
  template: LayoutTemplate,
  code: CodeXml,
  doc: FileText,
};

/** The chosen entry of a rail is told by its shape, not by its colour alone. */
const FILLED: Readonly<Record<RailIconName, readonly string[]>> = {
  graph: [
    "M8 3h8a1 1 0 0 1 1 1v5a1 1 0 0 1-1 1h-3v2h5.5a1 1 0 0 1 1 1v1.5H21a1 1 0 0 1 1 1V20a1 1 0 0 1-1 1h-5a1 1 0 0 1-1-1v-4.5a1 1 0 0 1 1-1h1.5V14h-11v.5H8a1 1 0 0 1 1 1V20a1 1 0 0 1-1 1H3a1 1 0 0 1-1-1v-4.5a1 1 0 0 1 1-1h1.5V13a1 1 0 0 1 1-1H11v-2H8a1 1 0 0 1-1-1V4a1 1 0 0 1 1-1z",
  ],
  recent: [
    "M12 2a10 10 0 1 0 0 20 10 10 0 0 0 0-20zm1 5a1 1 0 1 0-2 0v5c0 .35.18.67.47.85l3.2 2a1 1 0 1 0 1.06-1.7L13 11.45z",
  ],
  notif: [
    "M12 2a6.5 6.5 0 0 0-6.5 6.5c0 4.2-1.3 5.9-2.45 7.1A1.4 1.4 0 0 0 4.06 18h15.88a1.4 1.4 0 0 0 1.01-2.4C19.8 14.4 18.5 12.7 18.5 8.5A6.5 6.5 0 0 0 12 2z",
    "M9.3 20a.8.8 0 0 0-.7 1.2 3.95 3.95 0 0 0 6.8 0 .8.8 0 0 0-.7-1.2z",
  ],
  template: [
    "M4.5 3h15A1.5 1.5 0 0 1 21 4.5v4a1.5 1.5 0 0 1-1.5 1.5h-15A1.5 1.5 0 0 1 3 8.5v-4A1.5 1.5 0 0 1 4.5 3z",
    "M4.5 13h3A1.5 1.5 0 0 1 9 14.5v5A1.5 1.5 0 0 1 7.5 21h-3A1.5 1.5 0 0 1 3 19.5v-5A1.5 1.5 0 0 1 4.5 13z",
    "M13.5 13h6a1.5 1.5 0 0 1 1.5 1.5v5a1.5 1.5 0 0 1-1.5 1.5h-6a1.5 1.5 0 0 1-1.5-1.5v-5a1.5 1.5 0 0 1 1.5-1.5z",
  ],
  code: [
    "M7.7 6.3a1.4 1.4 0 0 1 0 2L4 12l3.7 3.7a1.4 1.4 0 0 1-2 2L1 13a1.4 1.4 0 0 1 0-2l4.7-4.7a1.4 1.4 0 0 1 2 0zM16.3 6.3a1.4 1.4 0 0 0 0 2L20 12l-3.7 3.7a1.4 1.4 0 0 0 2 2L23 13a1.4 1.4 0 0 0 0-2l-4.7-4.7a1.4 1.4 0 0 0-2 0zM14.3 3.05a1.3 1.3 0 0 1 .9 1.6l-4 15.4a1.3 1.3 0 0 1-2.5-.65l4-15.4a1.3 1.3 0 0 1 1.6-.95z",
  ],
  doc: [
    "M6 2h8l6 6v12a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2zm8 1.8V8h4.2zM8 12a1 1 0 1 0 0 2h8a1 1 0 1 0 0-2zm0 4a1 1 0 1 0 0 2h5a1 1 0 1 0 0-2z",
  ],
};

export interface RailIconProps {
  readonly name: RailIconName;
  readonly selected?: boolean | undefined;
  readonly className?: string;
}

export function RailIcon({ name, selected = false, className = "i i-l" }: RailIconProps) {
  const Outline = OUTLINES[name];
  if (!selected) return <Outline className={className} aria-hidden="true" />;
  return (
    <svg className={`${className} fill`} viewBox="0 0 24 24" aria-hidden="true">
      {FILLED[name].map((path) => (
        <path key={path} d={path} fillRule="evenodd" />
      ))}
    </svg>
  );
}
