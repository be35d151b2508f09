import { AppWindow, Camera, CircleAlert } from "lucide-react";
import { useState } from "react";
import { translate } from "../../i18n/translate";
import { dispatchOpenDetail } from "../../state/paneRequests";
import type { AnswerLink } from "../../thread/models/outputs/answerLinks";
import type { BrowserActivityItem } from "./browserActivity";
import { ExpandToggle, firstRows } from "./ExpandToggle";
import { OutputRow } from "./OutputRow";
import { SummarySection } from "./SummarySection";

export interface BrowserPagesProps {
  readonly activity: readonly BrowserActivityItem[];
  readonly references: readonly AnswerLink[];
  readonly onOpenDock: () => void;
}

function iconOf({ phase, action }: BrowserActivityItem) {
  if (phase === "error") return <CircleAlert className="i" />;
  return action === "screenshot" ? <Camera className="i" /> : <AppWindow className="i" />;
}

/** Pages that the agent has opened or named. */
export function BrowserPages({ activity, references, onOpenDock }: BrowserPagesProps) {
  const [isExpanded, setExpanded] = useState(false);
  const open = (url: string) => () => {
    onOpenDock();
    dispatchOpenDetail({ kind: "url", url });
  };
  const rows = [
    ...activity.map((item) => {
      const { key, phase, url, label, detail } = item;
      return (
        <OutputRow
          key={key}
          icon={iconOf(item)}
          title={label}
          facts={[phase === "start" ? undefined : detail]}
          running={phase === "start"}
          tone={phase === "error" ? "failed" : undefined}
          tip={[url, detail].filter(Boolean).join("\n") || label}
          onOpen={url ? open(url) : undefined}
        />
      );
    }),
    ...references.map(({ url, label }) => (
      <OutputRow key={url} icon={<AppWindow className="i" />} title={label} tip={url} onOpen={open(url)} />
    )),
  ];
  return (
    <SummarySection name="browser" title={translate("conversation.panel.browser")} count={rows.length}>
      {firstRows(rows, isExpanded)}
      <ExpandToggle count={rows.length} isExpanded={isExpanded} onToggle={setExpanded} />
    </SummarySection>
  );
}
