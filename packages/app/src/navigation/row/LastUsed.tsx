import { getLocale } from "../../i18n/translate";

interface LastUsedProps {
  readonly time: number;
  /** That time in a few letters. */
  readonly age: string;
}

/** Its tooltip has the exact time, written only on hover: the first call of `toLocaleString` is slow. */
export function LastUsed({ time, age }: LastUsedProps) {
  return (
    <time
      dateTime={new Date(time).toISOString()}
      onPointerEnter={({ currentTarget }) => {
        currentTarget.title = new Date(time).toLocaleString(getLocale());
      }}
    >
      {age}
    </time>
  );
}
