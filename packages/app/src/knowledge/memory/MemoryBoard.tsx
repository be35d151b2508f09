import { useCallback, useId, useRef, useState } from "react";
import { inLanguage, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime, useRuntimeBoot } from "../../runtime/provider/hooks";
import { Dialog } from "../../ui/Dialog";
import { Tab, TabList } from "../../ui/Tabs";
import { MemoryControls } from "./MemoryControls";
import "./MemoryBoard.css";
import { MemorySources } from "./MemorySources";
import { PersonalMemorySummary } from "./PersonalMemorySummary";

export interface MemoryBoardProps {
  readonly onClose: () => void;
  readonly directory?: string;
  /** Gets the focus afterwards: what had it may be gone with its menu. */
  readonly returnFocus?: HTMLElement | null;
  readonly onOpenSession?: ((sessionID: string, directory: string) => void) | undefined;
}

/** What the engine remembers across conversations, its switch and its sources. */
export function MemoryBoard(props: MemoryBoardProps) {
  const boot = useRuntimeBoot();
  const { onClose, directory = boot.directory, returnFocus = null, onOpenSession } = props;
  useLocale();
  const { transport } = useRuntime();
  const panelID = useId();
  const returnFocusRef = useRef(returnFocus);
  const [tab, setTab] = useState("overview");
  const [revision, setRevision] = useState(0);
  const refresh = useCallback(() => setRevision((count) => count + 1), []);
  return (
    <Dialog
      title={translate("memory.title")}
      closeLabel={translate("memory.close")}
      className="memory-board"
      data-testid="memory-board"
      width={640}
      returnFocusRef={returnFocusRef}
      onClose={onClose}
    >
      <TabList label={inLanguage("个人记忆", "Personal memory")} value={tab} onChange={setTab}>
        <Tab value="overview" controls={panelID}>
          {inLanguage("概览", "Overview")}
        </Tab>
        <Tab value="sources" controls={panelID}>
          {inLanguage("记忆来源", "Sources")}
        </Tab>
      </TabList>
      <div key={directory} id={panelID} role="tabpanel" className="memory-panel">
        {tab === "overview" ? (
          <>
            <MemoryControls transport={transport} directory={directory} onRefresh={refresh} />
            <PersonalMemorySummary transport={transport} directory={directory} revision={revision} />
          </>
        ) : (
          <MemorySources transport={transport} directory={directory} onOpenSession={onOpenSession} />
        )}
      </div>
    </Dialog>
  );
}
