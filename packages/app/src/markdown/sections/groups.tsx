import { type ReactElement, useEffect, useState } from "react";
import { markdownFrameScheduler } from "./scheduler";

const GROUP_SECTIONS = 16;

/**
 * An append makes React and the browser visit all siblings of the tail. So the sections of a long text, after the
 * first few, stand in groups, and only the last group is visited. The returned function adds the tail: to the list
 * in which it will stand as a chunk, or it would lose its element then.
 *
 * The first `settled` chunks have been laid out as they will stay. Their groups aren't painted while out of sight.
 */
export function groupSections(
  chunks: readonly ReactElement[],
  settled: number,
): (tail: ReactElement | undefined) => ReactElement[] {
  const openStart = chunks.length - (chunks.length % GROUP_SECTIONS);
  const closed: ReactElement[] = [];
  for (let start = 0; start < openStart; start += GROUP_SECTIONS) {
    const end = start + GROUP_SECTIONS;
    closed.push(...place(start, chunks.slice(start, end), end <= settled));
  }
  const open = chunks.slice(openStart);
  return (tail) => [...closed, ...place(openStart, tail ? [...open, tail] : open)];
}

function place(start: number, sections: ReactElement[], isSettled = false): ReactElement[] {
  if (start === 0 || sections.length === 0) return sections;
  return [
    <div key={`from-${start}`} className="markdown-progressive-group" data-markdown-settled={isSettled || undefined}>
      {sections}
    </div>,
  ];
}

/**
 * How many chunks count as settled. Only a stream has any, since a group out of sight keeps its height when the window
 * gets another width. Afterwards the groups come back one per frame: all at once would be a long task.
 */
export function useSettledCount(streaming: boolean, richCount: number): number {
  const [groups, setGroups] = useState(0);
  const ready = streaming ? Math.floor(richCount / GROUP_SECTIONS) : 0;
  useEffect(() => {
    if (groups === ready) return undefined;
    if (groups > ready) {
      return markdownFrameScheduler.enqueue((chars) => {
        setGroups(groups - 1);
        return chars;
      });
    }
    // Only in the second frame the browser knows the heights of the chunks.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => setGroups(ready));
    });
    return () => cancelAnimationFrame(frame);
  }, [groups, ready]);
  return groups * GROUP_SECTIONS;
}
