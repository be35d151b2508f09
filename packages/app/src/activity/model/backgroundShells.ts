import { asPlainRecord } from "@ostrel/protocol/records";
import { translatePhrase } from "../../i18n/translate";
import { focusTask, openTasksPane } from "../../state/paneRequests";
import { firstFilledText } from "../../thread/models/records";
import type { ShellRunGroup } from "./shellRuns";

/** A command that went on running in the background. */
export interface BackgroundShellMarker {
  readonly shellID: string;
  /** The engine has moved it there by itself. */
  readonly promoted: boolean;
  /** In the language of the moment it is read. */
  readonly label: string;
}

export function backgroundShellMarker(metadata: unknown): BackgroundShellMarker | undefined {
  const fields = asPlainRecord(metadata);
  const shellID = firstFilledText(fields?.["shellId"], fields?.["shellID"]);
  if (fields?.["background"] !== true || shellID === undefined) return undefined;
  const promoted = fields["promoted"] === true;
  return {
    shellID,
    promoted,
    get label() {
      return translatePhrase(promoted ? "已自动转入后台" : "已在后台运行");
    },
  };
}

/** Opens the tasks pane at this task. */
export function openTaskInTasksPane(taskKey: string): void {
  focusTask(taskKey);
  openTasksPane();
}

/** The group that holds the run with this id, or that has this key. */
export function findShellRunGroupKey(groups: readonly ShellRunGroup[], id: string | undefined): string | undefined {
  if (!id) return undefined;
  return groups.find(({ key, attempts }) => key === id || attempts.some((attempt) => attempt.id === id))?.key;
}
