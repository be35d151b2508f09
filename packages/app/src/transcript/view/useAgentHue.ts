import { useSyncExternalStore } from "react";
import { readCustomAgentPref } from "../../composer/rules/preferences";
import { hueForLabel } from "../../util/hash";
import { onPageEvent } from "../../util/pageEvents";

const subscribe = (listener: () => void) => onPageEvent("ostrel:prefs-changed", listener);

/** The colour of a conversation with an agent of the user's own. */
export function useAgentHue(sessionID: string): number | undefined {
  const agent = useSyncExternalStore(subscribe, () => readCustomAgentPref(sessionID));
  return agent === "" ? undefined : hueForLabel(agent);
}
