import { ChevronsUpDown, LogIn, LogOut, RefreshCw, Settings2, UserRound } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { refreshAuthStatus, useAccount, useAuthStatus } from "../../runtime/account/authStatus";
import { useRuntime, useRuntimeBoot } from "../../runtime/provider/hooks";
import { isComposingKey } from "../../ui/layers";
import { moveMenuFocus } from "../../ui/Menu";
import { Notice } from "../../ui/Notice";
import { Popover } from "../../ui/Popover";
import { ModelQuotaWidget } from "../usage/ModelQuotaWidget";
import { AccountAppearanceGroup } from "./AccountAppearanceGroup";
import "./AccountMenu.css";
import {
  accountAuthStatus,
  accountDisplayName,
  accountEmail,
  accountInitial,
  accountOrgLine,
  accountStatusKey,
  authStateKey,
  hasAccountCredentials,
  isSignedIn,
  middleTruncate,
} from "./accountStatus";
import { useLogout } from "./useLogout";

export interface AccountMenuProps {
  /** The conversation that the window shows. */
  readonly sessionID?: string | null | undefined;
  readonly onOpenSettings: () => void;
  readonly onOpenLogin: () => void;
  readonly openUpdates: () => void;
}

type Auth = ReturnType<typeof useAuthStatus>;

function subtitleOf(auth: Auth, name: string | undefined): string {
  if (isSignedIn(auth)) {
    const email = accountEmail(auth);
    return accountOrgLine(auth) ?? (email !== name ? email : undefined) ?? translate(authStateKey(auth));
  }
  const status = auth && accountAuthStatus(auth);
  if (status === "network_error") return translate("acct.connectionUnavailable");
  return translate(status === "superseded" ? "acct.reauthenticateHint" : "acct.signInHint");
}

function signInKey(auth: Auth): MessageKey {
  if (auth && accountAuthStatus(auth) === "missing") return "acct.signInAction";
  const canSignInAgain = hasAccountCredentials(auth) && accountAuthStatus(auth) !== "network_error";
  return canSignInAgain ? "acct.reauthenticateAction" : "acct.checkLoginAction";
}

/** Who is signed in, and what belongs to the account: quota, appearance, settings, updates, signing out. */
export function AccountMenu({ sessionID, onOpenSettings, onOpenLogin, openUpdates }: AccountMenuProps) {
  useLocale();
  const runtime = useRuntime();
  const chipRef = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const { directory } = useRuntimeBoot();
  const admitted = useAccount();
  const auth = useAuthStatus(directory) ?? admitted;
  const name = accountDisplayName(auth);
  const title = name ?? translate(isSignedIn(auth) ? "acct.signedInUnnamed" : accountStatusKey(auth));
  const subtitle = subtitleOf(auth, name);

  const close = () => setOpen(false);
  const logout = useLogout({
    directory,
    sessionID,
    enabled: hasAccountCredentials(auth),
    onDone: close,
    onFailed: () => setOpen(true),
  });

  useEffect(() => {
    if (isOpen) void refreshAuthStatus(runtime.api, directory);
  }, [isOpen, runtime, directory]);

  const leaveTo = (act: () => void) => () => {
    close();
    act();
  };
  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    if (event.defaultPrevented || isComposingKey(event.nativeEvent)) return;
    if (moveMenuFocus(event.currentTarget, event.key)) event.preventDefault();
  };
  const avatar = (
    <span className="avatar" data-signed-out={!name || undefined} aria-hidden="true">
      {name ? accountInitial(name) : <UserRound className="i i-s" />}
    </span>
  );
  const canLogout = hasAccountCredentials(auth) && !logout.busy;

  return (
    <>
      <button
        ref={chipRef}
        type="button"
        className="account-chip desktop-no-drag"
        data-testid="account-menu"
        data-rail-tooltip={translate("acct.menu")}
        aria-label={title}
        title={title}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        {avatar}
        <span className="account-text">
          <span className="cut" title={title}>
            {middleTruncate(title)}
          </span>
          <small className="cut">{subtitle}</small>
        </span>
        <ChevronsUpDown className="i i-s" />
      </button>
      {isOpen && (
        <Popover
          label={translate("acct.dialog")}
          triggerRef={chipRef}
          side="above"
          align="start"
          className="account-popover"
          data-testid="account-popover"
          onClose={() => setOpen(false)}
        >
          <header>
            {avatar}
            <span className="grow">
              <strong className="cut" title={title}>
                {title}
              </strong>
              <small className="cut" title={subtitle}>
                {subtitle}
              </small>
            </span>
          </header>
          {isSignedIn(auth) && <ModelQuotaWidget variant="account" />}
          <hr />
          <div role="menu" tabIndex={-1} aria-label={translate("acct.actions")} onKeyDown={onKeyDown}>
            <AccountAppearanceGroup />
            <Entry icon={<Settings2 className="i" />} testID="account-settings" onClick={leaveTo(onOpenSettings)}>
              {translate("acct.settings")}
            </Entry>
            <Entry
              icon={<RefreshCw className="i" />}
              testID="account-updates"
              opensDialog
              onClick={leaveTo(openUpdates)}
            >
              {translate("acct.updates")}
            </Entry>
            {!isSignedIn(auth) && (
              <Entry icon={<LogIn className="i" />} testID="account-login" onClick={leaveTo(onOpenLogin)}>
                {translate(signInKey(auth))}
              </Entry>
            )}
            <Entry icon={<LogOut className="i" />} testID="account-logout" disabled={!canLogout} onClick={logout.run}>
              {translate(logout.busy ? "acct.logoutWorking" : "acct.logout")}
            </Entry>
          </div>
          {logout.failed && <Notice tone="error">{translate("acct.logoutFailed")}</Notice>}
        </Popover>
      )}
    </>
  );
}

interface EntryProps {
  readonly icon: React.ReactNode;
  readonly testID: string;
  readonly opensDialog?: boolean;
  readonly disabled?: boolean;
  readonly onClick: () => void;
  readonly children: string;
}

function Entry({ icon, testID, opensDialog, disabled, onClick, children }: EntryProps) {
  return (
    <button
      type="button"
      role="menuitem"
      className="item"
      data-testid={testID}
      aria-haspopup={opensDialog ? "dialog" : undefined}
      disabled={disabled}
      onClick={onClick}
    >
      {icon}
      <span className="grow">{children}</span>
    </button>
  );
}
