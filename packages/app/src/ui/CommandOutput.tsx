import { useEffect, useLayoutEffect, useRef, useState } from "react";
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
  const follows = useRef(isRunning);
  const [followed, setFollowed] = useState(text);
  const shown = isRunning ? followed : text;

  const follow = () => {
    const element = box.current;
    if (!element) return;
    const selection = getSelection();
    const isSelected = selection?.containsNode(element, true) && (!selection.isCollapsed || element.matches(":active"));
    const below = element.scrollHeight - element.clientHeight - element.scrollTop;
    follows.current = !isSelected && below <= END_PX;
    if (follows.current) setFollowed(text);
  };
  useEffect(() => {
    if (!isRunning) return;
    follow();
    document.addEventListener("selectionchange", follow);
    return () => document.removeEventListener("selectionchange", follow);
  });
  useLayoutEffect(() => {
    if (follows.current && box.current) box.current.scrollTop = box.current.scrollHeight;
  }, [shown]);
  return (
    <pre ref={box} className={className} onScroll={isRunning ? follow : undefined}>
      <LongText text={shown} />
    </pre>
  );
}
