import type { MarketTab } from "../../knowledge/market/Marketplace";
import { useRuntimeSelector } from "../../runtime/provider/hooks";
import { useStoreValue } from "../../ui/hooks";
import type { Shell } from "../createShell";
import { Marketplace, MemoryBoard, WorkspaceKnowledgeDialog } from "../lazyViews";
import { askKnowledge, chooseKnowledge } from "./knowledgeEntries";

function ShellMarket({ shell, tab }: { readonly shell: Shell; readonly tab: MarketTab }) {
  const { directory, state } = shell.context;
  const { mode, workspaceAvailable, selectedSessionID: sessionID } = useStoreValue(state);
  const status = useRuntimeSelector(
    (all) => all.instances[directory]?.statuses[sessionID ?? ""]?.type ?? "idle",
    [directory, sessionID],
  );
  const mayUse = mode === "code" && workspaceAvailable;
  return (
    <Marketplace
      tab={tab}
      onClose={() => shell.overlays.patch({ market: undefined })}
      onUseKnowledge={mayUse ? () => chooseKnowledge(shell) : undefined}
      onAskKnowledge={
        mayUse && sessionID && status === "idle" ? (prompt) => askKnowledge(shell, sessionID, prompt) : undefined
      }
    />
  );
}

/** The market, the memory and the knowledge project of the workspace. */
export function KnowledgeDialogs({ shell }: { readonly shell: Shell }) {
  const { overlays, navigation } = shell;
  const { directory } = shell.context;
  const { market, memory, workspaceKnowledge } = useStoreValue(overlays);
  return (
    <>
      {market && <ShellMarket shell={shell} tab={market} />}
      {memory && (
        <MemoryBoard
          directory={directory}
          returnFocus={memory.returnFocus}
          onClose={() => overlays.patch({ memory: undefined })}
          onOpenSession={(sessionID, owner) => {
            overlays.patch({ memory: undefined });
            void navigation.navigateToSession(owner, sessionID);
          }}
        />
      )}
      {workspaceKnowledge && (
        <WorkspaceKnowledgeDialog
          directory={directory}
          onClose={() => overlays.patch({ workspaceKnowledge: undefined })}
          onOpenCredentials={() => overlays.patch({ workspaceKnowledge: undefined, settings: "knowledge" })}
        />
      )}
    </>
  );
}
