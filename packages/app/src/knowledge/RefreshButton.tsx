import { RefreshCw } from "lucide-react";
import { Button, type ButtonProps } from "../ui/Button";

/** Reads something again; the label is its name and its tooltip. */
export function RefreshButton({ label, ...rest }: ButtonProps & { readonly label: string }) {
  return (
    <Button {...rest} tone="quiet" icon aria-label={label} tip={label}>
      <RefreshCw className="i i-s" />
    </Button>
  );
}
