import { Component, type ReactNode } from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { reportClientError } from "../../util/diagnostics";

export interface ChildPanelErrorBoundaryProps {
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** An error in a child conversation leaves the rest of the window as it is. */
export class ChildPanelErrorBoundary extends Component<ChildPanelErrorBoundaryProps, { readonly hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError(): { readonly hasFailed: boolean } {
    return { hasFailed: true };
  }

  override componentDidCatch(): void {
    reportClientError("renderer.error", "JS_ERROR");
  }

  override render(): ReactNode {
    return this.state.hasFailed ? <ChildPanelErrorCard onClose={this.props.onClose} /> : this.props.children;
  }
}

function ChildPanelErrorCard({ onClose }: { readonly onClose: () => void }) {
  return (
    <div className="panel-loading" role="alert">
      {translate("subagent.panel.loadFailed")}
      <Button onClick={onClose}>{translate("subagent.panel.closeFailed")}</Button>
    </div>
  );
}
