import { type RefObject, useLayoutEffect } from "react";
import { translate } from "../i18n/translate";
import { TextField, type TextFieldProps } from "../ui/Field";
import { useQuiet } from "../ui/typing";
import { focusSecret } from "./focus";

export interface SecretFieldProps extends Omit<TextFieldProps, "ref" | "type" | "placeholder" | "value"> {
  readonly field: RefObject<HTMLInputElement | null>;
}

/** Where a credential is typed. Nothing may keep it: not the page, and no password manager. */
export function SecretField({ field, ...props }: SecretFieldProps) {
  const isQuiet = useQuiet(true);
  useLayoutEffect(() => {
    if (isQuiet) focusSecret(field.current);
  }, [isQuiet, field]);
  useLayoutEffect(() => {
    const element = field.current;
    return () => {
      if (element) element.value = "";
    };
  }, [field]);
  return (
    <TextField
      {...props}
      ref={field}
      type="password"
      placeholder={translate("conversation.ssh.secretPlaceholder")}
      autoComplete="off"
      autoCorrect="off"
      autoCapitalize="off"
      spellCheck={false}
      data-1p-ignore="true"
      data-lpignore="true"
      data-form-type="other"
    />
  );
}
