import { memo, type ReactNode } from "react";
import { getLocale } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useSecondClock } from "../../ui/hooks";

/** "1h 2m", "1 小时 2 分钟": seconds don't count once there are hours. */
function formatElapsedDuration(ms: number | undefined): string | undefined {
  if (ms === undefined || !Number.isFinite(ms) || ms < 0) return undefined;
  const total = Math.floor(ms / 1000);
  const isEnglish = getLocale() === "en";
  if (total < 1) return isEnglish ? "less than 1 second" : "不到 1 秒";
  const units = [
    { count: Math.floor(total / 3600), english: "h", chinese: "小时" },
    { count: Math.floor(total / 60) % 60, english: "m", chinese: "分钟" },
    { count: total % 60, english: "s", chinese: "秒" },
  ];
  const first = units.findIndex(({ count }) => count > 0);
  return units
    .slice(first, first + 2)
    .filter(({ count }) => count > 0)
    .map(({ count, english, chinese }) => (isEnglish ? count + english : `${count} ${chinese}`))
    .join(" ");
}

export interface ElapsedDurationProps {
  readonly start?: number | undefined;
  readonly end?: number | undefined;
  /** The time no longer runs. */
  readonly terminal?: boolean | undefined;
  /** Where there are no times. */
  readonly fallback?: ReactNode;
}

export const ElapsedDuration = memo(function ElapsedDuration(props: ElapsedDurationProps) {
  const { start, terminal = false, fallback } = props;
  useLocale();
  const now = useSecondClock(!terminal && Number.isFinite(start), start);
  const end = terminal ? props.end : now;
  const elapsed = start === undefined || end === undefined ? undefined : end - start;
  return formatElapsedDuration(elapsed) ?? fallback;
});
