import type { ComponentProps, ReactNode } from "react";
import { Button } from "../../ui/Button";
import "./WorkspaceNotice.css";

/** A line about the workspace above whatever is on show: a mark, a text and its actions. */
export function WorkspaceNotice(props: ComponentProps<"div">) {
  return <div role="status" aria-live="polite" aria-atomic="true" className="workspace-switch-notice" {...props} />;
}

interface ActionProps {
  readonly label: string;
  readonly testID: string;
  readonly disabled?: boolean;
  readonly onClick: () => void;
  readonly children: ReactNode;
}

export function NoticeAction({ label, testID, disabled, onClick, children }: ActionProps) {
  return (
    <Button
      tone="quiet"
      size="s"
      icon
      aria-label={label}
      tip={label}
      disabled={disabled}
      data-testid={testID}
      onClick={onClick}
    >
      {children}
    </Button>
  );
}
