import { Spinner } from "../../ui/StateMark";
import "./panel.css";

export function PaneLoading({ text }: { readonly text: string }) {
  return (
    <p className="panel-loading" role="status" aria-live="polite">
      <Spinner /> {text}
    </p>
  );
}
