import { type RefCallback, type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { loadSettings, onSettingsChange } from "../../state/settings";
import { useLatest, useStoreValue } from "../../ui/hooks";
import type { ReadingPosition } from "../rows/base/geometry";
import type { DrawnRows } from "./drawnRows";
import { createTranscriptScroller, type ScrollFacts, type ScrollView, type TranscriptScroller } from "./following";

export interface TranscriptScrollOptions extends ScrollFacts {
  readonly sessionID: string;
  readonly sequenceKey: string;
  readonly restore: Extract<ReadingPosition, { kind: "anchor" }> | undefined;
  readonly loadOlder: () => void;
  /** Called when the view goes. */
  readonly onLeave: (scroller: TranscriptScroller) => void;
}

export interface TranscriptScroll extends ScrollView {
  readonly containerRef: RefObject<HTMLElement | null>;
  /** The `ref` of the element that scrolls. */
  readonly attach: RefCallback<HTMLElement>;
  readonly scroller: TranscriptScroller;
  readonly drawn: DrawnRows;
}

export function useTranscriptScroll(options: TranscriptScrollOptions): TranscriptScroll {
  const containerRef = useRef<HTMLElement>(null);
  const latest = useLatest(options);
  const [settings] = useState(() => ({ autoScroll: loadSettings().autoScroll }));
  const [scroller] = useState(() =>
    createTranscriptScroller({
      sessionID: options.sessionID,
      restore: options.restore,
      autoScroll: () => settings.autoScroll,
      loadOlder: () => latest.current.loadOlder(),
    }),
  );
  const view = useStoreValue(scroller.view);
  const drawn = scroller.drawnRows(options.rows, options.sequenceKey);

  const attach = useCallback(
    (container: HTMLElement | null) => {
      if (!container) return;
      containerRef.current = container;
      const detach = scroller.attach(container);
      return () => {
        latest.current.onLeave(scroller);
        detach();
        containerRef.current = null;
      };
    },
    [scroller, latest],
  );

  useLayoutEffect(() => {
    scroller.commit(options, drawn);
  });

  useEffect(
    () =>
      onSettingsChange(() => {
        const { autoScroll } = loadSettings();
        if (settings.autoScroll && !autoScroll) scroller.stopFollowing();
        settings.autoScroll = autoScroll;
      }),
    [scroller, settings],
  );
  return { ...view, containerRef, attach, scroller, drawn };
}
