import { useRef } from "react";
import type { Logout } from "../../account/menu/useLogout";
import { resolveMessage, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { BrandMark } from "../../ui/brand/BrandMark";
import { Disclosure } from "../../ui/Disclosure";
import { useFocusTrap } from "../../ui/layers";
import { type MarkState, StateMark } from "../../ui/StateMark";
import { openExternalLink } from "../../util/bridge";
import { TRIAL_PAGE_URL } from "../../util/site";
import { LoginHeroBackdrop } from "../start/LoginHeroBackdrop";
import { useLoginWindowMaterial } from "../start/loginMaterial";
import { EmployeeLoginForm } from "./EmployeeLoginForm";
import { LoginAuthorizationLink } from "./LoginAuthorizationLink";
import { type LoginModel, loginModelOf } from "./loginModel";
import type { LoginView } from "./useLoginController";
import "../start/startup.css";
import "./login.css";

const ACTION_TEST_IDS: Readonly<Record<LoginModel["action"], string>> = {
  recover: "login-recover",
  check: "login-refresh-status",
  start: "login-start",
  "start-browser": "login-start",
};

export interface LoginPanelViewProps {
  readonly login: Pick<LoginView, "controller" | "state" | "auth">;
  /** The sign-in was opened from the application and can be left again. */
  readonly onClose?: (() => void) | undefined;
  /** Signs out of an account that can't be used, so that the user can sign in with another one. */
  readonly signOut?: Logout | undefined;
}

function markOf(model: LoginModel): MarkState {
  if (model.verified) return "done";
  if (model.error) return "error";
  return model.busy ? "running" : "unknown";
}

/** The card that leads through the sign-in. */
export function LoginPanelView({ login, onClose, signOut }: LoginPanelViewProps) {
  const { controller, state, auth } = login;
  useLocale();
  useLoginWindowMaterial();
  const card = useRef<HTMLElement>(null);
  const closeButton = useRef<HTMLButtonElement>(null);
  const model = loginModelOf(state, auth, signOut?.busy);
  useFocusTrap({
    active: onClose !== undefined,
    containerRef: card,
    // The form's first field comes before all else.
    initialFocusRef: model.showEmployeeForm ? undefined : closeButton,
    onClose: () => onClose?.(),
  });

  const act = () => {
    if (model.action === "recover") void controller.recover();
    else if (model.action === "check") void controller.check();
    else void controller.start(model.action === "start-browser");
  };

  return (
    <main className="login-startup">
      <LoginHeroBackdrop />
      <div className="login-drag" aria-hidden="true" />
      <section
        ref={card}
        className="login-panel"
        tabIndex={-1}
        data-testid="login-panel"
        data-keeps-focus
        data-login-phase={state.phase}
      >
        <BrandMark size={64} busy={model.busy} />
        <h1>{translate(model.verified ? "ws.login.verified" : "ws.login.welcome")}</h1>
        <p className="muted">{translate(model.verified ? "ws.login.restore" : "ws.login.enterprise")}</p>
        {model.showEmployeeForm && (
          <EmployeeLoginForm
            disabled={model.busy}
            error={state.verificationError}
            submit={(fields) => void controller.submitEmployee(fields)}
          />
        )}
        {model.pending && (
          <p className="login-pending" role="status" data-testid="login-pending" data-reason={model.pending.reason}>
            {translate(model.pending.text)}
          </p>
        )}
        {model.error && (
          <p className="login-error" role="alert" data-testid="login-error">
            {translate(model.error)}
          </p>
        )}
        {model.details && (
          <Disclosure
            className="login-diagnostics"
            data-testid="login-diagnostics"
            summary={translate("login.diagnostics")}
          >
            <p>{resolveMessage(model.details)}</p>
          </Disclosure>
        )}
        {state.attemptUrl && (
          <LoginAuthorizationLink
            key={state.attemptUrl}
            url={state.attemptUrl}
            reopen={controller.reopen}
            failed={state.browserError === true}
          />
        )}
        <div className="login-more">
          {signOut && (
            <Button
              tone="quiet"
              size="l"
              data-testid="login-logout"
              busy={signOut.busy}
              onClick={() => {
                controller.cancel();
                signOut.run();
              }}
            >
              {translate(signOut.busy ? "acct.logoutWorking" : "acct.logout")}
            </Button>
          )}
          <Button
            tone={model.action === "start-browser" ? "plain" : "primary"}
            size="l"
            data-testid={ACTION_TEST_IDS[model.action]}
            disabled={model.busy}
            onClick={act}
          >
            {translate(model.actionLabel)}
          </Button>
          {model.showCancel && (
            <Button
              tone="quiet"
              size="l"
              data-testid="login-cancel"
              disabled={signOut?.busy}
              onClick={controller.cancel}
            >
              {translate("ws.cancel")}
            </Button>
          )}
          {!model.showCancel && TRIAL_PAGE_URL && (
            <Button
              tone="quiet"
              size="l"
              data-testid="login-trial"
              // Without a browser there is nothing to show.
              onClick={() => void openExternalLink(TRIAL_PAGE_URL).catch(() => {})}
            >
              {translate("ws.login.trial")}
            </Button>
          )}
          {onClose && (
            <Button
              ref={closeButton}
              tone="quiet"
              size="l"
              data-testid="login-close"
              aria-label={translate("login.close")}
              onClick={onClose}
            >
              {translate("login.close")}
            </Button>
          )}
        </div>
        {signOut?.failed && (
          <p className="login-error" role="alert" data-testid="login-logout-error">
            {translate("acct.logoutFailed")}
          </p>
        )}
        <p className="login-status" data-testid="login-status">
          <StateMark state={markOf(model)} />
          {translate(model.status)}
        </p>
      </section>
    </main>
  );
}
