import { type RefObject, useLayoutEffect, useRef } from "react";
import { createStreamingFade, type StreamingFade } from "./streamingFade";

export function useStreamingFade(elementRef: RefObject<HTMLElement | null>, text: string, streaming: boolean): void {
  const fade = useRef<StreamingFade>(undefined);
  useLayoutEffect(() => {
    const element = elementRef.current;
    if (!streaming || !element) return undefined;
    const controller = createStreamingFade(element);
    fade.current = controller;
    return () => {
      controller.dispose();
      fade.current = undefined;
    };
  }, [elementRef, streaming]);
  useLayoutEffect(() => fade.current?.update(text, streaming));
}
