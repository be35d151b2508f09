import { getLocale } from "../../i18n/translate";

interface LastUsedProps {
  readonly time: number;
  /** That time in a few letters. */
  readonly age: string;
}

/** Whoever points at it is told the exact time. It is written only then: the first one takes as long as many rows. */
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
