import { normalizeWorkflowCommand, type WorkflowCommand } from "@ostrel/protocol/workflow";

/** A command whose outcome is unknown may be sent again, and only that one: so it must be told from any other. */
export function sameWorkflowCommand(a: WorkflowCommand, b: WorkflowCommand): boolean {
  return canonicalText(a) === canonicalText(b);
}

/** A missing list says the same as an empty one. */
function canonicalText(command: WorkflowCommand): string {
  return JSON.stringify(normalizeWorkflowCommand(command), (_key, value: unknown) =>
    Array.isArray(value) && value.length === 0 ? undefined : value,
  );
}
