import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { asPlainRecord, isPlainRecord } from "@ostrel/protocol/records";
import { workflowRunOfToolPart } from "../../thread/models/outputs/workflowOwners";
import { toolFields } from "../../thread/models/records";
import { findErrorMessage, readPublicErrorMetadata } from "../../util/engineErrors";
import { FILE_EXTENSIONS } from "../../util/fileKinds";
import { addressMark } from "../../util/pictures";

/**
 * Changes with whatever is shown outside the part's own text. Of the text it holds only whether it is blank, so
 * streaming doesn't change it.
 */
export function partChangeFingerprint(part: MessagePart): string {
  const isText = part.type === "text";
  const tool = part.type === "tool" ? toolFields(part) : undefined;
  const kind = tool?.metadata["kind"];
  const run = part.type === "tool" && part.tool === "workflow_start" ? workflowRunOfToolPart(part) : undefined;
  const ownTime = tool && asPlainRecord(Reflect.get(part, "time"));
  return JSON.stringify([
    part.id,
    part.messageID,
    part.type,
    part.type === "tool" ? part.tool : undefined,
    isText || part.type === "reasoning" ? /\S/.test(part.text) : undefined,
    isText ? part.synthetic === true : undefined,
    isText ? part.ignored === true : undefined,
    part.type === "file" ? [part.filename, part.mime, addressMark(part.url), part.source] : undefined,
    part.type === "patch" ? part.files : undefined,
    tool && [ownTime?.["start"], ownTime?.["end"]],
    tool?.status,
    tool?.start,
    tool?.end,
    typeof kind === "string" ? kind : "",
    run && [run.runID, run.source],
  ]);
}

/**
 * Changes with everything in the message. The files in a user message's summary are long: they count by their digests.
 */
export function messageContentFingerprint(message: MessageInfo, digest: (text: string) => string): string {
  const diffs: unknown = asPlainRecord(message.summary)?.["diffs"];
  const { error } = message;
  const digestOf = (text: unknown) => (typeof text === "string" ? digest(text) : text === undefined ? text : `${text}`);
  return JSON.stringify({
    ...message,
    ...(Array.isArray(diffs) && {
      summary: {
        ...asPlainRecord(message.summary),
        diffs: diffs.map((diff: unknown) => {
          if (!isPlainRecord(diff)) return diff;
          const { file, additions, deletions, before, after } = diff;
          return { file, additions, deletions, before: digestOf(before), after: digestOf(after) };
        }),
      },
    }),
    ...(error && { error: [findErrorMessage(error), readPublicErrorMetadata(error)] }),
  });
}

export function revertSummarySignature(session: { readonly revert?: unknown; readonly summary?: unknown }): string {
  return JSON.stringify([session.revert ?? null, session.summary ?? null]);
}

const OUTPUT_REFERENCE = new RegExp(
  String.raw`https?://|sandbox:|(?:^|[\s(])(?:\.{0,2}|[a-z]:)[\\/]|[\w@+%#-]\.(?:${[...FILE_EXTENSIONS].join("|")})\b`,
  "i",
);

/** The text may name a file or a page that belongs into the session's outputs. */
export function hasOutputReference(text: string): boolean {
  return OUTPUT_REFERENCE.test(text);
}
