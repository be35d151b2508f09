import { createContext } from "react";
import type { WorkspaceReferenceVerifier } from "./verifier";

/** Tells which file mentions exist. The conversation fills it; without it nothing is verified. */
export const WorkspaceReferenceVerifierContext = createContext<WorkspaceReferenceVerifier | undefined>(undefined);

/** The message whose text is shown: the verifier looks at the files that its turn has touched. */
export const WorkspaceReferenceSourceContext = createContext<string | undefined>(undefined);
