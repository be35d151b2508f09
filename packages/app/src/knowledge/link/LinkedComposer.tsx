import { Composer, type ComposerProps } from "../../composer/Composer";
import { WorkspaceKnowledgePicker } from "./WorkspaceKnowledgePicker";

/** The composer, with the picker that links its workspace to a knowledge project. */
export function LinkedComposer(props: Omit<ComposerProps, "knowledgePicker">) {
  return <Composer {...props} knowledgePicker={WorkspaceKnowledgePicker} />;
}
