/*
 * Shows the start-up screen and the login panel in a grid, one framed box for each state a user
 * can meet. The login states are plain snapshots derived from a common idle one, and each is
 * passed to the panel as a prop beside an account status. All panels share one inert controller,
 * so pressing a button moves none of them to another state.
 */
import type { AuthStatusSnapshot } from "@ostrel/protocol/engine";
import type { ReactNode } from "react";
import { LoginResponseError } from "../../src/runtime/account/loginClient";
import { LoginPanelView } from "../../src/shell/login/LoginPanelView";
import type { LoginController } from "../../src/shell/login/loginController";
import type { LoginSnapshot } from "../../src/shell/login/loginState";
import { StartupScreen } from "../../src/shell/start/StartupScreen";
import { useSay } from "../useSay";

export const title = "Start-up and sign-in";

const nothing = () => {};
const done = async () => {};
/**
 * Every method does nothing or resolves at once. IDLE is declared further down, which works
 * because getSnapshot reads it only when called, after the module has finished loading. The
 * snapshot it returns stays idle even for panels that show another state, as those get theirs
 * through the state prop.
 */
const controller: LoginController = {
  getSnapshot: () => IDLE,
  subscribe: () => nothing,
  canResume: () => false,
  close: nothing,
  reopen: nothing,
  cancel: nothing,
  check: done,
  recover: done,
  start: done,
  submitEmployee: done,
};

/**
 * The base for the other snapshots. Later properties win in a spread, so each variant lists only
 * its differences.
 */
const IDLE: LoginSnapshot = { phase: "idle", auth: null, verified: false, employeeFlow: false };
const MISSING: AuthStatusSnapshot = { status: "missing" };
/**
 * The const assertion keeps the phase as the literal "waiting"; widened to string it would no
 * longer fit LoginSnapshot.
 */
const WAITING = { ...IDLE, phase: "waiting", attemptUrl: "https://sign-in.example/attempt/4f1c" } as const;
const EMPLOYEE = { ...IDLE, employeeSupported: true } as const;

/** A window of its own: what fills the window fills this box. */
function Window({ name, children }: { readonly name: string; readonly children: ReactNode }) {
  // The transform makes the figure the containing block for fixed-position descendants, so a
  // full-window screen fills this box instead of the browser window, and the hidden overflow cuts
  // off what sticks out.
  return (
    <figure style={{ position: "relative", height: 640, overflow: "hidden", transform: "translateZ(0)" }}>
      {children}
      <figcaption style={{ position: "absolute", left: 12, top: 8, fontSize: "var(--fs-12)", color: "var(--muted)" }}>
        {name}
      </figcaption>
    </figure>
  );
}

export default function SignIn() {
  const say = useSay();
  // Each row holds a caption, a login snapshot and an account status, where null stands for no
  // status at all. Captions double as React keys and must differ in both languages. The row
  // waiting for models sets attemptUrl to undefined on purpose, to remove the one it inherits from
  // WAITING.
  const cards: readonly (readonly [string, LoginSnapshot, AuthStatusSnapshot | null])[] = [
    [say("Signed out", "已退出"), IDLE, MISSING],
    [say("By employee id", "工号登录"), EMPLOYEE, MISSING],
    [
      say("Refused", "工号被拒绝"),
      {
        ...EMPLOYEE,
        phase: "failed",
        employeeFlow: true,
        verificationError: "AMBIGUOUS_ORGANIZATION",
        failure: { stage: "verify", cause: new LoginResponseError() },
      },
      MISSING,
    ],
    [say("Waiting for the browser", "等待浏览器"), { ...WAITING, browserError: true }, MISSING],
    [
      say("Waiting for models", "等待模型"),
      { ...WAITING, attemptUrl: undefined, verified: true, pending: "models" },
      null,
    ],
    [
      say("No models", "模型不可用"),
      { ...IDLE, phase: "recovery", verified: true, failure: { stage: "providers" } },
      { status: "ready" },
    ],
    [
      say("Unreachable", "无法连接"),
      { ...IDLE, phase: "failed", failure: { stage: "timeout", cause: new Error("Login timed out") } },
      { status: "network_error" },
    ],
  ];
  return (
    <div style={{ display: "grid", gridTemplateColumns: "repeat(3, 1fr)" }}>
      <Window name={say("Starting", "正在启动")}>
        <StartupScreen failed={false} />
      </Window>
      <Window name={say("Start failed", "启动失败")}>
        <StartupScreen failed reason="initialization" onRetry={nothing} />
      </Window>
      {cards.map(([name, state, auth]) => (
        <Window key={name} name={name}>
          <LoginPanelView login={{ controller, state, auth }} />
        </Window>
      ))}
    </div>
  );
}
