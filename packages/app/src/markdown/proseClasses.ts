export function proseClasses(
  kind: string | undefined,
  className: string | undefined,
  streaming: boolean,
  preserveStructure: boolean,
): string {
  const words = [
    "prose",
    kind,
    preserveStructure && "streaming-caret-space",
    className,
    streaming && "streaming-caret",
  ];
  return words.filter(Boolean).join(" ");
}
