import { type KeyboardEvent, type MouseEvent, type ReactNode, useEffect, useLayoutEffect, useRef } from "react";
import { classNames } from "./RowParts";

/** The reader counts as being at the end within this distance. */
const FOLLOW_DISTANCE_PX = 12;
const UPWARD_KEYS: ReadonlySet<string> = new Set(["ArrowUp", "PageUp", "Home"]);

export interface ActivityHistoryViewportProps {
  readonly children?: ReactNode;
  readonly className?: string | undefined;
  readonly id?: string | undefined;
  readonly testId?: string | undefined;
  /** Keep the newest row in view, until the reader looks back. */
  readonly followLatest?: boolean | undefined;
  readonly label?: string | undefined;
}

/** Long lists of calls scroll in a window of their own. */
export function ActivityHistoryViewport(props: ActivityHistoryViewportProps) {
  const { followLatest = false } = props;
  const region = useRef<HTMLElement>(null);
  const follows = useRef(true);

  const markEdges = () => {
    const element = region.current;
    if (!element) return;
    const below = element.scrollHeight - element.clientHeight - element.scrollTop;
    element.dataset["fadeTop"] = String(element.scrollTop > 1);
    element.dataset["fadeBottom"] = String(below > 1);
    return below;
  };
  const update = () => {
    const element = region.current;
    if (element && followLatest && follows.current) element.scrollTop = element.scrollHeight;
    markEdges();
  };
  const latestUpdate = useRef(update);
  useLayoutEffect(() => {
    latestUpdate.current = update;
    update();
  });
  useEffect(() => {
    const element = region.current;
    if (!element) return;
    const sizes = new ResizeObserver(() => latestUpdate.current());
    sizes.observe(element);
    if (element.firstElementChild) sizes.observe(element.firstElementChild);
    return () => sizes.disconnect();
  }, []);

  const stopFollowing = () => {
    follows.current = false;
  };
  /** Once a row has been opened, the history is shown at its full height. */
  const growForOpenedRow = ({ target }: MouseEvent) => {
    const opens = target instanceof Element && target.closest("[aria-expanded]") !== null;
    if (opens && region.current) region.current.dataset["grown"] = "true";
  };
  return (
    <section
      ref={region}
      id={props.id}
      className={classNames("activity-history-viewport", props.className)}
      data-testid={props.testId}
      aria-label={props.label}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
      tabIndex={0}
      onWheel={(event) => {
        if (event.deltaY < 0) stopFollowing();
      }}
      onTouchStart={stopFollowing}
      onPointerDown={stopFollowing}
      onFocus={stopFollowing}
      onKeyDown={(event: KeyboardEvent) => {
        if (!event.defaultPrevented && UPWARD_KEYS.has(event.key)) stopFollowing();
      }}
      onClick={growForOpenedRow}
      onScroll={() => {
        const below = markEdges() ?? 0;
        if (followLatest) follows.current = below <= FOLLOW_DISTANCE_PX;
      }}
    >
      {props.children}
    </section>
  );
}
