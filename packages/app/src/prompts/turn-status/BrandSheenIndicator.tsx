import { BrandMark } from "../../ui/brand/BrandMark";

export interface BrandSheenIndicatorProps {
  readonly size: number;
  readonly active: boolean;
  /** Read out; without it the sign is hidden from screen readers. */
  readonly label?: string | undefined;
  readonly className?: string | undefined;
}

export function BrandSheenIndicator({ size, active, label, className }: BrandSheenIndicatorProps) {
  const classes = ["brand-sheen", active && "is-active", className].filter(Boolean).join(" ");
  const mark = <BrandMark size={size} busy={active} />;
  if (!label) {
    return (
      <span className={classes} aria-hidden="true" data-testid="brand-orbit-loader">
        {mark}
      </span>
    );
  }
  return (
    <span className={classes} role="status" data-testid="brand-orbit-loader">
      {mark}
      <span className="sr">{label}</span>
    </span>
  );
}
