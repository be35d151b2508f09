import { BUILTIN_KNOWLEDGE_ENDPOINT } from "@ostrel/protocol/knowledge";
import { useEffect, useMemo } from "react";
import { useRuntimeBoot } from "../../runtime/provider/hooks";
import { useStoreValue } from "../../ui/hooks";
import { getDesktopBridge } from "../../util/bridge";
import { CredentialForm } from "./CredentialForm";
import { createDesktopKnowledgeApi } from "./credentialClient";
import { createKnowledgeCredentialController } from "./credentialController";
import { verifyKnowledgeToken } from "./verifyToken";

function createPageController() {
  const client = createDesktopKnowledgeApi(getDesktopBridge());
  return createKnowledgeCredentialController({
    client,
    fixedEndpoint: BUILTIN_KNOWLEDGE_ENDPOINT,
    verifyToken: (token, signal) => verifyKnowledgeToken(getDesktopBridge(), token, signal),
    fallbackLocalOnUnsupported: true,
    requireSharedStorage: client !== undefined,
  });
}

/** The settings' category for the token. Keep it mounted while another one is shown: it remembers what is open. */
export function KnowledgeSettings({ active = true }: { readonly active?: boolean }) {
  const { directory } = useRuntimeBoot();
  // The host answers for the window's workspace: what it said doesn't hold for another one.
  const controller = useMemo(createPageController, [directory]);
  const state = useStoreValue(controller);
  useEffect(() => {
    if (!active) return;
    void controller.resume();
    return controller.suspend;
  }, [controller, active]);
  useEffect(() => controller.dispose, [controller]);
  return active ? <CredentialForm state={state} actions={controller} /> : null;
}
