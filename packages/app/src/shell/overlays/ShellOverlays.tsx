import { Suspense } from "react";
import { translate } from "../../i18n/translate";
import { listedTitle } from "../../session/titles/autoTitle";
import { isWorkspacePinned } from "../../state/workspaces";
import { useStoreValue } from "../../ui/hooks";
import type { Shell } from "../createShell";
import {
  BtwWindow,
  LoginPanel,
  PeerDialog,
  SessionRenameDialog,
  SettingsPanel,
  WorkspaceContextMenu,
  WorkspacePathDialog,
} from "../lazyViews";
import { findListedSession } from "../navigation/shellContext";
import { KnowledgeDialogs } from "./KnowledgeDialogs";
import { ShellGalaxyManager } from "./ShellGalaxyManager";

/** Dialogs and menus above the workspace. */
export function ShellOverlays({ shell }: { readonly shell: Shell }) {
  const { context, tabs, sessions, overlays } = shell;
  const { bridge, storage } = context;
  const { workspacePath, workspaceMenu, galaxyProject, peer, sideQuestions, login, settings, rename } =
    useStoreValue(overlays);
  const { view } = useStoreValue(context.state);

  const asked = sideQuestions && findListedSession(context, sideQuestions.sessionID);
  const closeMenu = () => overlays.patch({ workspaceMenu: undefined });
  const closeLogin = () => overlays.patch({ login: undefined });
  return (
    <Suspense fallback={null}>
      {workspacePath && (
        <WorkspacePathDialog
          returnFocus={workspacePath.returnFocus}
          onClose={() => overlays.patch({ workspacePath: undefined })}
          onOpen={tabs.addWorkspace}
        />
      )}
      {workspaceMenu && (
        <WorkspaceContextMenu
          state={workspaceMenu}
          pinned={isWorkspacePinned(storage, workspaceMenu.directory)}
          onPin={() => tabs.togglePin(workspaceMenu.directory)}
          onOpenInFileManager={
            bridge?.openWorkspaceInFileManager && (() => tabs.showInFileManager(workspaceMenu.directory))
          }
          onManageGalaxy={() => overlays.patch({ galaxyProject: workspaceMenu.directory })}
          onRemove={() => void tabs.removeWorkspace(workspaceMenu.directory)}
          onClose={closeMenu}
        />
      )}
      {galaxyProject && (
        <ShellGalaxyManager
          context={context}
          directory={galaxyProject}
          onClose={() => overlays.patch({ galaxyProject: undefined })}
        />
      )}
      {peer && (
        <PeerDialog
          directory={context.directory}
          sessionID={peer.sessionID}
          returnFocusRef={{ current: peer.returnFocus }}
          onClose={() => overlays.patch({ peer: undefined })}
        />
      )}
      {sideQuestions && (
        <BtwWindow
          {...sideQuestions}
          visible={sideQuestions.visible && view === "work"}
          sessionTitle={asked && listedTitle(asked)}
          onClose={() => overlays.patch({ sideQuestions: { ...sideQuestions, visible: false } })}
        />
      )}
      {rename && (
        <SessionRenameDialog
          {...rename}
          onCancel={() => overlays.patch({ rename: undefined })}
          onRename={async (...change) => {
            await sessions.renameSession(...change);
            overlays.patch({ rename: undefined });
          }}
        />
      )}
      <KnowledgeDialogs shell={shell} />
      {settings && (
        <SettingsPanel
          initialCategory={settings === "knowledge" ? settings : "general"}
          onClose={() => overlays.patch({ settings: undefined })}
          onOpenLogin={() => overlays.patch({ settings: undefined, login: {} })}
        />
      )}
      {login?.directory && (
        // The card keeps the focus itself.
        <div
          role="dialog"
          aria-modal="true"
          aria-label={translate("shell.targetLogin")}
          data-shortcut-overlay="true"
          className="backdrop target-login"
        >
          <LoginPanel directory={login.directory} onClose={closeLogin} onReady={closeLogin} />
        </div>
      )}
    </Suspense>
  );
}
