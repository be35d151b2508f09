import { settleFinish } from "../../runtime/store/records";
import type { TranscriptEntry } from "../../thread/models/tasks/transcriptDigest";
import { callEngine, EngineError, type RequestTransport } from "../../util/engineHttp";

const SUBAGENT_TRANSCRIPT_LIMIT = 100;

function isTranscript(body: unknown): body is TranscriptEntry[] {
  return Array.isArray(body);
}

export async function fetchSubagentTranscript(
  transport: RequestTransport,
  directory: string,
  sessionID: string,
  signal: AbortSignal,
): Promise<readonly TranscriptEntry[]> {
  const path = `/session/${encodeURIComponent(sessionID)}/message?limit=${SUBAGENT_TRANSCRIPT_LIMIT}`;
  const body = await callEngine(transport, path, { directory, signal });
  if (!isTranscript(body)) throw new EngineError("unreadable", "Invalid subagent transcript response");
  for (const { info } of body) settleFinish(info);
  return body;
}
