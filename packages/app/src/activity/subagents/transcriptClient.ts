import { encodeDirectoryHeader } from "@ostrel/protocol/wire";
import type { TranscriptEntry } from "../../thread/models/tasks/transcriptDigest";
import type { RequestTransport } from "../../util/engineHttp";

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
  const base = transport.baseUrl.replace(/\/+$/, "");
  const url = `${base}/session/${encodeURIComponent(sessionID)}/message?limit=${SUBAGENT_TRANSCRIPT_LIMIT}`;
  const headers = { "x-orvane-directory": encodeDirectoryHeader(directory) };
  const response = await transport.fetch(url, { headers, signal });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  const body: unknown = await response.json();
  if (!isTranscript(body)) throw new Error("Invalid subagent transcript response");
  return body;
}
