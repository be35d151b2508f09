import { useEffect, useState } from "react";
import { isPageActive } from "../../util/visibility";

/** The user sees this window and works in it. Always false without `enabled`. */
export function useWindowForeground(enabled: boolean): boolean {
  const [isForeground, setForeground] = useState(false);
  useEffect(() => {
    if (!enabled) return;
    const read = () => setForeground(isPageActive());
    const leave = () => setForeground(false);
    read();
    window.addEventListener("focus", read);
    window.addEventListener("blur", leave);
    document.addEventListener("visibilitychange", read);
    return () => {
      window.removeEventListener("focus", read);
      window.removeEventListener("blur", leave);
      document.removeEventListener("visibilitychange", read);
    };
  }, [enabled]);
  return enabled && isForeground;
}
