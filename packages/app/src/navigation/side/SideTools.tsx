import { RefreshCw } from "lucide-react";
import { useState } from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { leadFocus } from "../../ui/writers";
import type { SideQuestions } from "./sideQuestions";

export interface SideToolsProps {
  readonly questions: SideQuestions;
  /** The user has answered whether all is to be cleared. */
  readonly onAnswered: () => void;
}

export function SideTools({ questions, onAnswered }: SideToolsProps) {
  const { entries, work, load, clear } = questions;
  const [isClearing, setClearing] = useState(false);
  const endClearing = () => {
    setClearing(false);
    onAnswered();
  };
  return (
    <div className="btw-tools">
      <Button size="s" tone="quiet" disabled={work !== undefined} onClick={() => void load()}>
        <RefreshCw className="i i-s" aria-hidden="true" />
        {translate("btw.refresh")}
      </Button>
      {isClearing ? (
        <>
          <span>{translate("btw.clearConfirm")}</span>
          <Button
            ref={leadFocus}
            size="s"
            tone="danger"
            disabled={work === "asking"}
            onClick={() => void clear().then(endClearing)}
          >
            {translate("btw.confirm")}
          </Button>
          <Button size="s" onClick={endClearing}>
            {translate("btw.cancel")}
          </Button>
        </>
      ) : (
        <Button
          size="s"
          tone="quiet"
          disabled={entries.length === 0 || work === "asking" || work === "clearing"}
          onClick={() => setClearing(true)}
        >
          {translate("btw.clear")}
        </Button>
      )}
      <span role="status" className="btw-state">
        {translate(work ? `btw.${work}` : "btw.ready")}
      </span>
    </div>
  );
}
