import { useLayoutEffect, useRef, useState } from "react";
import { LongText } from "./LongText";

/** The reader counts as being at the end within this distance. */
const END_PX = 12;

/** While a command runs, the end of its output stays in view; where one reads further up or selects, it stands still. */
export function CommandOutput(props: {
  readonly text: string;
  readonly isRunning: boolean;
  readonly className?: string;
}) {
  const { text, isRunning, className } = props;
  const box = useRef<HTMLPreElement>(null);
  const reader = useRef({ top: 0, isAtEnd: isRunning });
  const [shown, setShown] = useState(text);

  const follow = () => {
    const element = box.current;
    if (!element) return;
    const { scrollTop: top, scrollHeight, clientHeight } = element;
    const before = reader.current;
    // In a narrower view the lines take more room, and the end moves away: only who scrolls up has left it.
    const isAtEnd = scrollHeight - clientHeight - top <= END_PX || (before.isAtEnd && top >= before.top);
    reader.current = { top, isAtEnd };
    const selection = getSelection();
    const isPressed = isRunning && element.matches(":active");
    const isSelected = selection?.containsNode(element, true) && (!selection.isCollapsed || isPressed);
    if (!isSelected && (isAtEnd || !isRunning)) setShown(text);
  };
  useLayoutEffect(() => {
    if (shown === text) return;
    follow();
    document.addEventListener("selectionchange", follow);
    return () => document.removeEventListener("selectionchange", follow);
  });
  useLayoutEffect(() => {
    if (!box.current || !reader.current.isAtEnd) return;
    box.current.scrollTop = box.current.scrollHeight;
    reader.current.top = box.current.scrollTop;
  }, [shown]);
  /** Selected lines hold the output still. Once they are copied, it goes on. */
  const letGo = () => setTimeout(() => getSelection()?.removeAllRanges());
  return (
    <pre
      ref={box}
      className={className}
      onScroll={isRunning ? follow : undefined}
      onCopy={isRunning || shown !== text ? letGo : undefined}
    >
      <LongText text={shown} />
    </pre>
  );
}
