import { type KnowledgeAccountSummary, readAccountSummary } from "@ostrel/protocol/knowledge";
import { useEffect, useState } from "react";
import { askKnowledgeService } from "../../composer/knowledge/bridge";
import { getDesktopBridge } from "../../util/bridge";

interface KnowledgeAccount {
  readonly summary?: KnowledgeAccountSummary | undefined;
  readonly error?: string | undefined;
}

/** The signed-in account, read again when it may have changed. After a failure the last one stays. */
export function useKnowledgeAccount(enabled = true): KnowledgeAccount {
  const [account, setAccount] = useState<KnowledgeAccount>({});
  useEffect(() => {
    if (!enabled) return;
    const bridge = getDesktopBridge();
    let newest = 0;
    const read = async () => {
      newest += 1;
      const mine = newest;
      try {
        const answer = await askKnowledgeService({ action: "account-summary" }, "请在桌面 Ostrel 中连接");
        if (mine === newest) setAccount({ summary: readAccountSummary(answer) });
      } catch (reason) {
        const error = (reason instanceof Error && reason.message) || "无法读取账号";
        if (mine === newest) setAccount(({ summary }) => ({ summary, error }));
      }
    };
    void read();
    const stop = bridge?.onKnowledgeChanged?.((change) => {
      if (change && change.kind !== "session") void read();
    });
    return () => {
      newest += 1;
      stop?.();
    };
  }, [enabled]);
  return account;
}
