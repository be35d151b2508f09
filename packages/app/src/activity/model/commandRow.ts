import type { ToolPart } from "@ostrel/protocol/engine";
import { translate } from "../../i18n/translate";
import { commandOfToolInput } from "../../thread/models/commandSecrets";
import type { ToolItem } from "../../thread/models/displayItems";
import { firstFilledText, textField, toolFields } from "../../thread/models/records";
import { redactKeyValueSecrets } from "../../thread/models/redaction";
import { bashExitCode, describeToolInterruption } from "../../thread/models/toolStatus";
import { formatTaskDuration } from "../../util/text";
import { actionWords, type RoutineRowPresentation } from "./actionWords";
import { backgroundShellMarker } from "./backgroundShells";
import type { ActivityStatus } from "./status";

const MAX_COMMAND_CHARS = 160;

/** The command ran, and ended with a failure code: that is a result, not a broken tool. */
export function isUnsuccessfulExit(part: ToolPart): boolean {
  const { status, metadata } = toolFields(part);
  const isReportedFailure = metadata["status"] === "failed" || metadata["status"] === "error";
  return status === "completed" && !isReportedFailure && Boolean(bashExitCode(part));
}

function withoutPrompt(command: string): string {
  return command.replace(/^\s*\$\s*/, "").trim();
}

function shorten(text: string): string {
  return text.length > MAX_COMMAND_CHARS ? `${text.slice(0, MAX_COMMAND_CHARS)}…` : text;
}

/** What the agent says that the command is for; nothing when it only repeats the command. */
function purposeOf({ part, view }: ToolItem): string | undefined {
  const { input } = toolFields(part);
  const title = view.kind === "tool" ? view.title : undefined;
  const purpose = withoutPrompt(firstFilledText(input["description"], title) ?? "");
  const isCommand = purpose === withoutPrompt(textField(input, "command") ?? "");
  return purpose === "" || isCommand ? undefined : redactKeyValueSecrets(purpose);
}

function commandDuration(part: ToolPart): string {
  const { durationMs } = toolFields(part);
  return durationMs !== undefined && durationMs >= 0 ? ` · ${formatTaskDuration(durationMs)}` : "";
}

/** What ran, and how it ended. */
export function commandRowPresentation(item: ToolItem, status: ActivityStatus): RoutineRowPresentation {
  const { part } = item;
  const purpose = purposeOf(item);
  const command = withoutPrompt(commandOfToolInput(toolFields(part).input));
  const text = shorten(purpose ?? command);
  const target = text || translate("terminalActivity.command");
  if (status !== "waiting-approval") {
    if (isUnsuccessfulExit(part)) {
      const code = bashExitCode(part) ?? "";
      return { prefix: "", target: translate("conversation.tool.commandFailed", { code, command: target }) };
    }
    const label = describeToolInterruption(part)?.label ?? backgroundShellMarker(toolFields(part).metadata)?.label;
    if (label !== undefined) return text === "" ? { prefix: label } : { prefix: `${label} ·`, target };
  }
  const suffix = status === "completed" ? commandDuration(part) : undefined;
  if (purpose === undefined) return { ...actionWords(status, translate("conversation.verb.run")), target, suffix };
  const { lead, prefix } = actionWords(status, target);
  return { lead, prefix: "", target: prefix, suffix };
}
