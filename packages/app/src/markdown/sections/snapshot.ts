/** Enough of a text to tell, without comparing all of it, whether another one continues it. */
export interface SourceSnapshot {
  readonly sourceHead: string;
  readonly sourceLength: number;
  readonly sourceTail: string;
}

const SAMPLE_CHARS = 64;

export function sourceSnapshot(text: string): SourceSnapshot {
  return {
    sourceHead: text.slice(0, SAMPLE_CHARS),
    sourceLength: text.length,
    sourceTail: text.slice(-SAMPLE_CHARS),
  };
}

export function extendsSnapshot(snapshot: SourceSnapshot, text: string): boolean {
  const { sourceHead, sourceLength, sourceTail } = snapshot;
  return text.length >= sourceLength && text.startsWith(sourceHead) && text.endsWith(sourceTail, sourceLength);
}
