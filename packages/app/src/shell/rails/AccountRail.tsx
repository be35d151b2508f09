import { AccountMenu } from "../../account/menu/AccountMenu";
import { UpdateCenter } from "../../account/updates/UpdateCenter";
import { useStoreValue } from "../../ui/hooks";
import type { Shell } from "../createShell";
import { GlobalRail, type GlobalRailProps } from "./GlobalRail";

export interface AccountRailProps extends Omit<GlobalRailProps, "mode" | "onChangeMode" | "onGoHome"> {
  readonly shell: Shell;
  readonly sessionID?: string | undefined;
}

/** The global rail with what belongs to the account and to the application itself. */
export function AccountRail({ shell, sessionID, ...rail }: AccountRailProps) {
  const { context, navigation, overlays } = shell;
  const { mode } = useStoreValue(context.state);
  return (
    <UpdateCenter
      renderEntry={(openUpdates, updateEntry) => (
        <GlobalRail
          {...rail}
          mode={mode}
          onChangeMode={navigation.changeMode}
          onGoHome={navigation.goHome}
          updateEntry={updateEntry}
          accountMenu={
            <AccountMenu
              sessionID={sessionID}
              onOpenSettings={() => overlays.patch({ settings: true })}
              onOpenLogin={() => overlays.patch({ login: {} })}
              openUpdates={openUpdates}
            />
          }
        />
      )}
    />
  );
}
