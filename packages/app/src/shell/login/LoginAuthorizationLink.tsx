import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { TextField } from "../../ui/Field";
import { useCopyMark } from "../../ui/hooks";

export interface LoginAuthorizationLinkProps {
  readonly url: string;
  readonly reopen: () => void;
  /** The browser couldn't be opened. */
  readonly failed: boolean;
}

/** The address of the sign-in page, for a browser that didn't open by itself. */
export function LoginAuthorizationLink({ url, reopen, failed }: LoginAuthorizationLinkProps) {
  // The mark stays for good: for another address this view is mounted anew.
  const { state, copy } = useCopyMark(Number.POSITIVE_INFINITY);
  return (
    <div className="login-link">
      <TextField
        readOnly
        data-testid="login-url"
        label={translate("login.link.current")}
        value={url}
        onFocus={(event) => event.currentTarget.select()}
      />
      <div className="login-link-actions">
        <Button data-testid="login-copy-url" onClick={() => copy(url)}>
          {translate(state === "copied" ? "login.link.copied" : "login.link.copy")}
        </Button>
        <Button data-testid="login-reopen" onClick={reopen}>
          {translate("login.link.reopen")}
        </Button>
      </div>
      {failed && (
        <p role="status" data-testid="login-browser-error">
          {translate("login.link.browserFailed")}
        </p>
      )}
      {state === "failed" && (
        <p role="status" data-testid="login-copy-error">
          {translate("login.link.copyFailed")}
        </p>
      )}
    </div>
  );
}
