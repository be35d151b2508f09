import { ChevronDown, Cloud, ListTodo, Monitor, X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { CloudControlProps } from "../../composer/composerProps";
import { requestOpenCloudTask } from "../../composer/queue/continuations";
import { useRuntime, useRuntimeBoot } from "../../runtime/provider/hooks";
import { Button } from "../../ui/Button";
import { useLatest, useStoreValue } from "../../ui/hooks";
import { Menu, MenuHead, MenuItem, MenuLine } from "../../ui/Menu";
import { directorySessionKey } from "../../util/ids";
import { onPageEvent } from "../../util/pageEvents";
import { useAttachedCloudTasks, useCloudServices } from "../model/services";
import { CloudConnectDialog } from "./CloudConnectDialog";
import "./CloudDispatch.css";
import { CloudRepoPicker } from "./CloudRepoPicker";
import { type CloudDispatchInputs, createCloudDispatch } from "./dispatch";
import { takePendingCloudComposerIntent } from "./intent";

const SUGGEST_AFTER_MS = 10 * 60_000;

/** Where the next prompt runs: on this computer or as a task in the cloud. */
export function CloudDispatchControl(props: CloudControlProps) {
  // A change of workspace or conversation starts over: whatever the last one still waits for is dropped with it.
  const { directory } = useRuntimeBoot();
  return <OwnedControl key={directorySessionKey(directory, props.sessionID)} {...props} />;
}

function OwnedControl(props: CloudControlProps) {
  const { busy, blocked, target, onTargetChange, request, onRequestHandled } = props;
  const runtime = useRuntime();
  const services = useCloudServices();
  const inputs = useLatest<CloudDispatchInputs>(props);
  const { directory } = useRuntimeBoot();
  const { status } = useAttachedCloudTasks(directory);
  const [dispatch] = useState(() =>
    createCloudDispatch({ runtime, directory, services, inputs: () => inputs.current }),
  );
  const state = useStoreValue(dispatch);
  const [isMenuOpen, setMenuOpen] = useState(false);
  const triggerRef = useRef<HTMLButtonElement>(null);
  const handled = useRef<number>(undefined);
  const isSuggested = useLongRun(busy) && target === "local";

  useEffect(() => {
    if (!isMenuOpen) return;
    const close = ({ target: moved }: Event) => {
      if (!(moved instanceof Element && moved.closest(".cloud-target-menu"))) setMenuOpen(false);
    };
    const stop = new AbortController();
    for (const type of ["resize", "scroll"])
      window.addEventListener(type, close, { capture: true, signal: stop.signal });
    return () => stop.abort();
  }, [isMenuOpen]);

  useEffect(() => {
    const deactivate = dispatch.activate();
    const takeIntent = () => {
      const intent = takePendingCloudComposerIntent();
      if (intent === "compose") inputs.current.onTargetChange("cloud");
      if (intent === "connect") dispatch.openConnect();
    };
    takeIntent();
    const stops = [
      onPageEvent("ostrel:connect-cloud", dispatch.openConnect),
      onPageEvent("ostrel:cloud-composer-ready", takeIntent),
    ];
    return () => {
      for (const stop of stops) stop();
      deactivate();
    };
  }, [dispatch, inputs]);

  useEffect(() => {
    if (!request || handled.current === request.id) return;
    handled.current = request.id;
    onRequestHandled(request.id);
    void dispatch.chooseCloud({ text: request.text });
  }, [dispatch, request, onRequestHandled]);

  const isCloud = target === "cloud";
  const Icon = isCloud ? Cloud : Monitor;
  const place = isCloud ? "云端" : "本地";
  return (
    <div className="cloud-dispatch">
      <button
        ref={triggerRef}
        type="button"
        className="tool"
        aria-label={`执行位置：${place}`}
        aria-haspopup="menu"
        aria-expanded={isMenuOpen}
        data-testid="composer-cloud-dispatch"
        onClick={() => setMenuOpen(!isMenuOpen)}
      >
        <Icon className="i" />
        <span className="tool-label">{place}</span>
        <ChevronDown className="i i-s tool-more" />
      </button>
      {isSuggested && (
        <Button tone="quiet" size="s" onClick={() => void dispatch.chooseCloud()}>
          可切到云端继续执行
        </Button>
      )}
      {state.notice && !state.isConnectOpen && (
        <span role="alert" className="cloud-dispatch-notice" data-testid="cloud-target-error">
          <span className="cut" title={state.notice}>
            {state.notice}
          </span>
          <Button tone="quiet" size="s" icon aria-label="关闭提示" onClick={() => dispatch.setNotice(undefined)}>
            <X className="i i-s" />
          </Button>
        </span>
      )}
      {isMenuOpen && (
        <Menu
          label="执行位置"
          side="above"
          triggerRef={triggerRef}
          className="cloud-target-menu"
          data-testid="cloud-target-menu"
          onClose={() => setMenuOpen(false)}
        >
          <MenuHead>在哪里执行</MenuHead>
          <MenuItem
            icon={<Monitor className="i" />}
            hint="在当前电脑和工作区中执行"
            checked={!isCloud}
            data-testid="cloud-target-local"
            onSelect={() => onTargetChange("local")}
          >
            本地
          </MenuItem>
          <MenuItem
            icon={<Cloud className="i" />}
            hint="直接提交到云端执行"
            checked={isCloud}
            data-testid="cloud-target-cloud"
            onSelect={() => void dispatch.chooseCloud()}
          >
            云端 <small className="muted">{status?.paired && status.reachable ? "已连接" : "未连接"}</small>
          </MenuItem>
          <MenuLine />
          <MenuItem
            icon={<ListTodo className="i" />}
            data-testid="cloud-task-list"
            onSelect={() => requestOpenCloudTask(directory)}
          >
            云端任务
          </MenuItem>
        </Menu>
      )}
      {state.isConnectOpen && (
        <CloudConnectDialog
          state={state}
          status={status}
          blocked={blocked}
          onConnect={() => void dispatch.connect()}
          onClose={dispatch.dismissConnect}
          onUseLocal={() => {
            dispatch.dismissConnect();
            onTargetChange("local");
          }}
        />
      )}
      {state.picker && (
        <CloudRepoPicker {...state.picker} onConfirm={dispatch.confirmRepository} onClose={dispatch.closePicker} />
      )}
    </div>
  );
}

/** True once a turn has gone on for a long time. */
function useLongRun(busy: boolean): boolean {
  const [isLong, setLong] = useState(false);
  useEffect(() => {
    if (!busy) return;
    const timer = setTimeout(() => setLong(true), SUGGEST_AFTER_MS);
    return () => {
      clearTimeout(timer);
      setLong(false);
    };
  }, [busy]);
  return isLong;
}
