import { Search } from "lucide-react";
import { type ComponentPropsWithRef, type ReactNode, useId } from "react";
import "./Field.css";

interface FieldText {
  /** Every field has a label; it is read out even where it isn't shown. */
  label: string;
  showLabel?: boolean | undefined;
  hint?: ReactNode;
  /** What is wrong with the value; marks the field as invalid. */
  error?: ReactNode;
}

export interface TextFieldProps extends ComponentPropsWithRef<"input">, FieldText {}
export interface TextAreaProps extends ComponentPropsWithRef<"textarea">, FieldText {}
export interface SearchFieldProps extends ComponentPropsWithRef<"input"> {
  label: string;
  /** Stands at the right end, for example a count or a button that clears the text. */
  trailing?: ReactNode;
}

interface FieldMarks {
  id: string;
  "aria-label"?: string | undefined;
  "aria-invalid"?: boolean | undefined;
  "aria-describedby"?: string | undefined;
}

function useField(text: FieldText & { id?: string | undefined }, render: (marks: FieldMarks) => ReactNode): ReactNode {
  const ownId = useId();
  const id = text.id ?? ownId;
  const mayGetNote = "error" in text || "hint" in text;
  const control = render({
    id,
    "aria-label": text.showLabel ? undefined : text.label,
    "aria-invalid": text.error ? true : undefined,
    "aria-describedby": text.error || text.hint ? `${id}-note` : undefined,
  });
  const isBare = !text.showLabel && !text.error && !text.hint;
  // A field that may get a note has its frame from the start: put into one later, the input would lose the focus.
  if (isBare && !mayGetNote) return control;
  return (
    <div className={isBare ? "field-bare" : "field-group"}>
      {text.showLabel && <label htmlFor={id}>{text.label}</label>}
      {control}
      {text.error ? (
        <p id={`${id}-note`} className="field-error" role="alert">
          {text.error}
        </p>
      ) : (
        text.hint && (
          <p id={`${id}-note`} className="field-hint">
            {text.hint}
          </p>
        )
      )}
    </div>
  );
}

export function TextField(props: TextFieldProps) {
  const { label, showLabel, hint, error, className, ...rest } = props;
  return useField(props, (marks) => (
    <input type="text" {...rest} {...marks} className={["field", className].filter(Boolean).join(" ")} />
  ));
}

export function TextArea(props: TextAreaProps) {
  const { label, showLabel, hint, error, className, ...rest } = props;
  return useField(props, (marks) => (
    <textarea rows={3} {...rest} {...marks} className={["field", className].filter(Boolean).join(" ")} />
  ));
}

export function SearchField({ label, trailing, className, ...rest }: SearchFieldProps) {
  return (
    <span className={["search", className].filter(Boolean).join(" ")}>
      <Search className="i i-s" />
      <input type="text" spellCheck={false} autoComplete="off" {...rest} aria-label={label} className="field" />
      {trailing}
    </span>
  );
}
