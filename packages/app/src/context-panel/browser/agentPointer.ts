import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { BrowserUseActivity } from "@ostrel/protocol/bridge";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { createStore, type Store } from "../../util/store";

export interface Point {
  readonly x: number;
  readonly y: number;
}

interface AgentOverlayState {
  readonly activity?: BrowserUseActivity | undefined;
  readonly pointer: Point & { readonly visible: boolean; readonly ripples: number };
  readonly trail: readonly Point[];
}

const AGENT_POINTER_TRAVEL_MS = 260;
const AGENT_POINTER_HIDE_MS = 2400;
const STATUS_MS = { finish: 900, error: 1800 };
const TRAIL_POINTS = 8;
const TRAIL_DISTANCE_PX = 6;
const EDGE_PX = 8;
const MIN_STAGE_PX = 16;

const IDLE: AgentOverlayState = { pointer: { x: 24, y: 24, visible: false, ripples: 0 }, trail: [] };

/** Where on the stage an action happens; nothing for actions without a place. */
export function agentPointerTarget(
  { action, x, y }: BrowserUseActivity["request"],
  stage: { readonly width: number; readonly height: number } | undefined,
): Point | undefined {
  if ((action !== "click" && action !== "scroll") || typeof x !== "number" || typeof y !== "number") return undefined;
  const inside = (value: number, length: number | undefined) => {
    const size = Math.max(MIN_STAGE_PX, length || value + MIN_STAGE_PX);
    return Math.min(size - EDGE_PX, Math.max(EDGE_PX, value));
  };
  return { x: inside(x, stage?.width), y: inside(y, stage?.height) };
}

function addTrailPoint(trail: readonly Point[], point: Point): readonly Point[] {
  const last = trail.at(-1);
  if (last && Math.hypot(point.x - last.x, point.y - last.y) < TRAIL_DISTANCE_PX) return trail;
  return [...trail, point].slice(-TRAIL_POINTS);
}

const STARTED: Readonly<Record<string, MessageKey>> = {
  navigate: "wb.browser.navigate",
  click: "wb.browser.click",
  type: "wb.browser.type",
  key: "wb.browser.key",
  scroll: "wb.browser.scroll",
  inspect: "wb.browser.inspect",
  screenshot: "wb.browser.screenshot",
};
const FINISHED: Readonly<Record<string, MessageKey>> = {
  navigate: "wb.browser.navigated",
  click: "wb.browser.clicked",
  type: "wb.browser.typed",
  key: "wb.browser.keyDone",
  scroll: "wb.browser.scrolled",
  inspect: "wb.browser.inspected",
  screenshot: "wb.browser.captured",
};

export function browserActivityText({ phase, request, error }: BrowserUseActivity): string {
  if (phase === "error") return error?.message || translate("wb.browser.actionFailed");
  const key = (phase === "start" ? STARTED : FINISHED)[request.action];
  return key ? translate(key) : request.action;
}

export interface AgentOverlay {
  readonly state: Store<AgentOverlayState>;
  show(activity: BrowserUseActivity): void;
  /** For a hidden tab: stops the animation and hides the pointer. */
  reset(): void;
}

export interface AgentOverlayParts {
  readonly stageSize: () => { readonly width: number; readonly height: number } | undefined;
  readonly onFrame?: () => void;
  readonly timers?: Timers;
  /** Calls back with the time at the next display frame; returns how to prevent it. */
  readonly nextFrame?: (step: (now: number) => void) => () => void;
}

function nextDisplayFrame(step: (now: number) => void): () => void {
  const frame = requestAnimationFrame(step);
  return () => cancelAnimationFrame(frame);
}

/** Shows on the page where the agent acts and what it does. */
export function createAgentOverlay(parts: AgentOverlayParts): AgentOverlay {
  const { stageSize, onFrame = () => {}, timers = systemTimers, nextFrame = nextDisplayFrame } = parts;
  const state = createStore(IDLE);
  let stopGlide = () => {};
  let stops: (() => void)[] = [];

  const stopAll = () => {
    stopGlide();
    for (const stop of stops) stop();
    stops = [];
  };
  const place = (point: Point, ripple = false) =>
    state.update(({ activity, pointer, trail }) => ({
      activity,
      pointer: { ...point, visible: true, ripples: pointer.ripples + (ripple ? 1 : 0) },
      trail: addTrailPoint(trail, point),
    }));
  const glide = (target: Point) => {
    const from = state.getSnapshot().pointer;
    let startedAt: number | undefined;
    const step = (now: number) => {
      startedAt ??= now;
      const progress = Math.min(1, (now - startedAt) / AGENT_POINTER_TRAVEL_MS);
      const eased = 1 - (1 - progress) ** 3;
      place({ x: from.x + (target.x - from.x) * eased, y: from.y + (target.y - from.y) * eased });
      onFrame();
      if (progress < 1) stopGlide = nextFrame(step);
    };
    stopGlide = nextFrame(step);
  };

  return {
    state,
    show(activity) {
      stopAll();
      const { phase, request } = activity;
      state.update((current) => ({ ...current, activity }));
      const target = phase === "error" ? undefined : agentPointerTarget(request, stageSize());
      if (target && phase === "start") glide(target);
      else if (target) place(target, request.action === "click");
      if (phase === "start") return;
      stops = [
        timers.after(STATUS_MS[phase], () => state.update((current) => ({ ...current, activity: undefined }))),
        timers.after(AGENT_POINTER_HIDE_MS, () =>
          state.update((current) => ({ ...current, trail: [], pointer: { ...current.pointer, visible: false } })),
        ),
      ];
    },
    reset() {
      stopAll();
      const { x, y } = state.getSnapshot().pointer;
      state.set({ pointer: { x, y, visible: false, ripples: 0 }, trail: [] });
    },
  };
}
