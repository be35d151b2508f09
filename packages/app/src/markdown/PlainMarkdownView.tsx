import { memo, useRef } from "react";
import { useStreamingFade } from "./dom/useStreamingFade";
import { proseClasses } from "./proseClasses";
import "./Markdown.css";

export interface PlainMarkdownViewProps {
  readonly text: string;
  readonly streaming?: boolean;
  readonly className?: string | undefined;
  /** The text was seen streaming and keeps its live look. */
  readonly preserveStructure?: boolean;
}

/** Text without Markdown, or not made rich yet: one text node, line breaks as they are. */
export const PlainMarkdownView = memo(function PlainMarkdownView(props: PlainMarkdownViewProps) {
  const { text, streaming = false, className, preserveStructure = false } = props;
  const root = useRef<HTMLDivElement>(null);
  useStreamingFade(root, text, streaming);
  return (
    <div ref={root} className={proseClasses("prose-plain", className, streaming, preserveStructure)}>
      {text}
    </div>
  );
});
