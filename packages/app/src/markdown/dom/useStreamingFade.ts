import { type RefObject, useLayoutEffect, useRef } from "react";
import { createStreamingFade, type StreamingFade } from "./streamingFade";

/** Fades new text in. The result does the same for text that is drawn without a render. */
export function useStreamingFade(
  elementRef: RefObject<HTMLElement | null>,
  text: string,
  streaming: boolean,
): RefObject<StreamingFade | undefined> {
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
  useLayoutEffect(() => fade.current?.update(text, streaming), [text, streaming]);
  return fade;
}
