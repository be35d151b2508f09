import type { CSSProperties } from "react";
import "./RollingDigits.css";

const DIGITS = "0123456789";

/** A whole number whose digits roll to their new value. The text beside it names the number for screen readers. */
export function RollingDigits({ value, className }: { value: number; className?: string | undefined }) {
  const digits = String(Number.isFinite(value) ? Math.max(0, Math.trunc(value)) : 0);
  // Counted from the units, so that a digit keeps its column when the number grows.
  const columns = [...digits].map((digit, index) => ({ digit, place: digits.length - index }));
  return (
    <span className={["rolling-number", className].filter(Boolean).join(" ")} data-value={digits} aria-hidden="true">
      {columns.map(({ digit, place }) => (
        <span key={place} className="rolling-number-digit">
          <span className="rolling-number-viewport">
            <span className="rolling-number-stack" style={digitStyle(digit)}>
              {DIGITS}
            </span>
          </span>
        </span>
      ))}
    </span>
  );
}

function digitStyle(digit: string): CSSProperties & Record<"--rolling-digit", string> {
  return { "--rolling-digit": digit };
}
