import type { KnowledgeAccountSummary } from "@ostrel/protocol/knowledge";
import { useEffect, useState } from "react";
import { getDesktopBridge } from "../../util/bridge";
import { readAccountSummary } from "./accountStatus";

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
      const reply = await bridge?.knowledge?.({ action: "account-summary" }).catch(() => undefined);
      if (mine !== newest) return;
      if (reply?.ok) setAccount({ summary: readAccountSummary(reply.value) });
      else {
        const error = reply ? reply.message || "无法读取账号" : "请在桌面 Ostrel 中连接";
        setAccount(({ summary }) => ({ summary, error }));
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
