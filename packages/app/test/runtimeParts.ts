import type { RuntimeParts } from "../src/connection/createOstrelRuntime";

/** All that a runtime needs besides its engine's address, for a test in which nobody listens to it. */
export const TEST_RUNTIME_PARTS: Omit<RuntimeParts, "baseUrl"> = {
  localEngine: true,
  workspaceEnabled: () => true,
  isWorkspaceActive: () => true,
  onEvent: () => {},
  onState: () => {},
  storage: undefined,
};
