import { ChevronRight } from "lucide-react";
import { type ComponentPropsWithRef, type ReactNode, useId, useState } from "react";
import "./Disclosure.css";

export interface DisclosureProps extends Omit<ComponentPropsWithRef<"div">, "onToggle"> {
  summary: ReactNode;
  /** Controlled from outside; without it the disclosure remembers by itself. */
  open?: boolean | undefined;
  defaultOpen?: boolean | undefined;
  onToggle?: ((open: boolean) => void) | undefined;
  /** Attributes of the button, such as its test id. */
  toggle?: (ComponentPropsWithRef<"button"> & { [mark: `data-${string}`]: string | undefined }) | undefined;
}

/** A line that opens; its content exists only while it is open. */
export function Disclosure(props: DisclosureProps) {
  const { summary, open: given, defaultOpen = false, onToggle, toggle, className, children, ...rest } = props;
  const id = useId();
  const [own, setOwn] = useState(defaultOpen);
  const open = given ?? own;
  return (
    <div {...rest} className={["disclosure", className].filter(Boolean).join(" ")}>
      <button
        type="button"
        {...toggle}
        className={["disclosure-toggle", toggle?.className].filter(Boolean).join(" ")}
        aria-expanded={open}
        aria-controls={open ? id : undefined}
        onClick={() => {
          setOwn(!open);
          onToggle?.(!open);
        }}
      >
        {summary}
        <ChevronRight className="i i-s chev" />
      </button>
      {open && (
        <div id={id} className="disclosure-body">
          {children}
        </div>
      )}
    </div>
  );
}
