import { useRef } from "react";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { Spinner } from "../../ui/StateMark";
import { cloudUnavailableReason } from "../model/availability";
import type { CloudStatus } from "../model/records";
import type { CloudDispatchState } from "./dispatch";

export interface CloudConnectDialogProps {
  readonly state: CloudDispatchState;
  readonly status: CloudStatus | undefined;
  readonly blocked?: string | undefined;
  readonly onConnect: () => void;
  readonly onUseLocal: () => void;
  readonly onClose: () => void;
}

export function CloudConnectDialog(props: CloudConnectDialogProps) {
  const { state, status, blocked, onConnect, onUseLocal, onClose } = props;
  const { isConnecting, notice } = state;
  const isConnected = status?.paired === true && status.reachable;
  const reason = status && cloudUnavailableReason(status);
  const unconnected = status ? "当前账号尚未连接云端服务" : "正在检查云端服务…";
  const isImpossible = !status || status.code === "unsupported" || status.code === "not_logged_in";
  const actionRef = useRef<HTMLButtonElement>(null);
  return (
    <Dialog
      title={isConnected ? "云端暂不可用" : "连接云端"}
      description="使用当前 Orvane 账号连接。连好后，在输入框写任务并发送即可。"
      closeLabel="关闭云端连接"
      data-testid="cloud-connect-dialog"
      initialFocusRef={actionRef}
      busy={isConnecting}
      onClose={onClose}
      actions={
        <>
          <Button ref={isImpossible ? actionRef : undefined} disabled={isConnecting} onClick={onUseLocal}>
            使用本地
          </Button>
          <Button
            ref={isImpossible ? undefined : actionRef}
            tone="primary"
            data-testid="cloud-connect-submit"
            disabled={isConnecting || isImpossible}
            onClick={onConnect}
          >
            {isConnecting ? "正在连接…" : isConnected ? "重新检查" : "连接并使用云端"}
          </Button>
        </>
      }
    >
      <p role="status" className="cloud-connect-state">
        {isConnecting ? (
          <>
            <Spinner /> 正在连接云端…
          </>
        ) : (
          blocked || notice || reason || (isConnected ? "已连接" : unconnected)
        )}
      </p>
      <p className="muted">连接后即可发送任务。</p>
    </Dialog>
  );
}
