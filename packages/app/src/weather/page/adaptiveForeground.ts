import { chooseAdaptiveForeground, type ForegroundChoice, type Rgb } from "./foregroundChoice";
import { type ForegroundTarget, type ScenePoint, scanForegroundTargets, TARGETS } from "./foregroundTargets";

const EVALUATION_MS = 250;

const COLOUR = "--home-scene-local-color";
const CHOICE_ATTRIBUTES = [
  "data-home-foreground-tone",
  "data-home-foreground-contrast",
  "data-home-foreground-status",
] as const;
const COUNT_ATTRIBUTES = ["data-weather-foreground-targets", "data-weather-foreground-unresolved"] as const;

const STRUCTURE =
  ".home-stage,.galaxy,.galaxy-world,.galaxy-project,.galaxy-viewport,.galaxy-cluster-region,.galaxy-heading,.galaxy-footer,.galaxy-empty,.wdg-clock,.wc-body,.galaxy-controls,.wdg-stack";

const OBSERVED_ATTRIBUTES = [
  "style",
  "class",
  "hidden",
  "data-weather-active",
  "data-weather-tone",
  "data-scratch",
  "data-panning",
  "data-active",
  "data-cluster-active",
  "data-dragging",
];

/** How the backdrop looks at a moment. */
export interface WeatherFrame {
  readonly timeMs: number;
  readonly width: number;
  readonly height: number;
  readonly moving: boolean;
  readonly active: boolean;
}

export interface AdaptiveForegroundOptions {
  /** The home stage: the backdrop lies in it, and the texts do. */
  readonly root: HTMLElement;
  /** One colour for each point, or none when the colours aren't known. */
  readonly sample: (points: readonly ScenePoint[], frame: WeatherFrame) => readonly Rgb[];
}

export interface AdaptiveForeground {
  readonly advance: (frame: WeatherFrame) => void;
  readonly refresh: () => void;
  readonly destroy: () => void;
}

type Colourable = ForegroundTarget["element"];

interface PriorLook {
  readonly colour: string;
  readonly priority: string;
  readonly attributes: readonly (string | null)[];
}

function setAttribute(element: Element, name: string, value: string | null) {
  if (element.getAttribute(name) === value) return;
  if (value === null) element.removeAttribute(name);
  else element.setAttribute(name, value);
}

/** Keeps the texts over the weather readable: each gets the ink that stands out from what lies behind it. */
export function createAdaptiveWeatherForeground({ root, sample }: AdaptiveForegroundOptions): AdaptiveForeground {
  const page = root.ownerDocument;
  const view = page.defaultView;
  if (!view) return { advance: () => {}, refresh: () => {}, destroy: () => {} };
  const moreContrast = view.matchMedia("(prefers-contrast: more)");
  const forcedColors = view.matchMedia("(forced-colors: active)");
  const listening = new AbortController();
  const { signal } = listening;

  let frame: WeatherFrame = { timeMs: 0, width: 1, height: 1, moving: false, active: true };
  let targets: readonly ForegroundTarget[] = [];
  let isDirty = true;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let evaluatedAt = Number.NEGATIVE_INFINITY;
  const choices = new Map<Colourable, ForegroundChoice>();
  const priorLooks = new Map<Colourable, PriorLook>();
  /** The style text that we wrote last, to know our own changes among those observed. */
  const ownStyles = new WeakMap<Element, string | null>();

  const isEnabled = () => root.dataset["weatherActive"] === "true" && !moreContrast.matches && !forcedColors.matches;

  const saveLook = (element: Colourable) => {
    if (priorLooks.has(element)) return;
    priorLooks.set(element, {
      colour: element.style.getPropertyValue(COLOUR),
      priority: element.style.getPropertyPriority(COLOUR),
      attributes: CHOICE_ATTRIBUTES.map((name) => element.getAttribute(name)),
    });
  };

  const restoreLook = (element: Colourable) => {
    const look = priorLooks.get(element);
    priorLooks.delete(element);
    choices.delete(element);
    if (!look) return;
    if (look.colour) element.style.setProperty(COLOUR, look.colour, look.priority);
    else element.style.removeProperty(COLOUR);
    ownStyles.set(element, element.getAttribute("style"));
    for (const [index, name] of CHOICE_ATTRIBUTES.entries()) {
      setAttribute(element, name, look.attributes[index] ?? null);
    }
  };

  const restoreAll = () => {
    for (const element of [...priorLooks.keys()]) restoreLook(element);
    choices.clear();
  };

  const writeCounts = (counts: readonly (string | null)[]) => {
    for (const [index, name] of COUNT_ATTRIBUTES.entries()) setAttribute(root, name, counts[index] ?? null);
  };

  const cancel = () => {
    clearTimeout(timer);
    timer = undefined;
  };

  const schedule = () => {
    if (timer !== undefined || signal.aborted) return;
    const wait = Math.max(0, evaluatedAt + EVALUATION_MS - performance.now());
    timer = setTimeout(() => {
      timer = undefined;
      evaluate();
    }, wait);
  };

  const invalidate = () => {
    isDirty = true;
    schedule();
  };

  const sizes = new ResizeObserver(invalidate);

  const scan = () => {
    const found = scanForegroundTargets(root);
    const elements = new Set(found.map(({ element }) => element));
    const known = new Set(targets.map(({ element }) => element));
    for (const element of elements) if (!known.has(element)) sizes.observe(element);
    for (const element of known) {
      if (elements.has(element)) continue;
      sizes.unobserve(element);
      restoreLook(element);
    }
    const { width, height } = root.getBoundingClientRect();
    if (width > 0 && height > 0) frame = { ...frame, width, height };
    targets = found;
    isDirty = false;
  };

  const apply = (element: Colourable, choice: ForegroundChoice) => {
    const last = choices.get(element);
    saveLook(element);
    if (last?.ink !== choice.ink || last.alpha !== choice.alpha) {
      const share = (choice.alpha * 100).toFixed(1);
      element.style.setProperty(
        COLOUR,
        `color-mix(in srgb, var(--home-scene-adaptive-${choice.ink}) ${share}%, transparent)`,
      );
      ownStyles.set(element, element.getAttribute("style"));
    }
    const values = [choice.ink, choice.minimumContrast.toFixed(3), choice.meetsContrast ? "estimated" : "unresolved"];
    for (const [index, name] of CHOICE_ATTRIBUTES.entries()) setAttribute(element, name, values[index] ?? null);
    choices.set(element, choice);
  };

  function evaluate() {
    if (signal.aborted || page.hidden) return;
    if (!isEnabled()) {
      restoreAll();
      writeCounts([null, null]);
      return;
    }
    if (isDirty) scan();
    const colours =
      targets.length > 0
        ? sample(
            targets.flatMap(({ points }) => points),
            frame,
          )
        : [];
    let from = 0;
    let unresolved = 0;
    for (const { element, points, role, shade } of targets) {
      const to = from + points.length;
      const behind =
        to <= colours.length ? colours.slice(from, to).map((colour) => colour.map((each) => each * (1 - shade))) : [];
      from = to;
      const choice = chooseAdaptiveForeground(behind, role, choices.get(element));
      if (!choice.meetsContrast) unresolved += 1;
      apply(element, choice);
    }
    writeCounts([String(targets.length), String(unresolved)]);
    evaluatedAt = performance.now();
  }

  const isOrHoldsTarget = (node: Node) =>
    node instanceof Element && (node.matches(TARGETS) || node.querySelector(TARGETS) !== null);

  const isRelevant = ({ type, attributeName, target, addedNodes, removedNodes }: MutationRecord): boolean => {
    const element = target instanceof Element ? target : target.parentElement;
    if (!element) return false;
    if (type === "attributes" && attributeName === "style" && ownStyles.has(element)) {
      if (ownStyles.get(element) === element.getAttribute("style")) return false;
    }
    if (element.matches(STRUCTURE) || element.closest(TARGETS) || isOrHoldsTarget(element)) return true;
    return [...addedNodes, ...removedNodes].some(isOrHoldsTarget);
  };

  const changes = new MutationObserver((records) => {
    if (records.some(isRelevant)) invalidate();
  });
  changes.observe(root, {
    subtree: true,
    childList: true,
    characterData: true,
    attributes: true,
    attributeFilter: OBSERVED_ATTRIBUTES,
  });
  sizes.observe(root);
  root.addEventListener("scroll", invalidate, { capture: true, passive: true, signal });
  view.addEventListener("resize", invalidate, { signal });
  view.addEventListener("focus", invalidate, { signal });
  page.addEventListener("visibilitychange", () => (page.hidden ? cancel() : invalidate()), { signal });
  moreContrast.addEventListener("change", invalidate, { signal });
  forcedColors.addEventListener("change", invalidate, { signal });
  void page.fonts.ready.then(invalidate);
  schedule();

  return {
    advance(next) {
      const isRunning = next.active && next.moving;
      const isChanged = next.timeMs !== frame.timeMs || next.moving !== frame.moving || next.active !== frame.active;
      frame = next;
      // A moving backdrop is only followed while the window has the focus. Over a still one the texts may change at any
      // time.
      if (isRunning ? page.hasFocus() : isChanged) schedule();
    },
    refresh: invalidate,
    destroy() {
      if (signal.aborted) return;
      listening.abort();
      cancel();
      changes.disconnect();
      sizes.disconnect();
      restoreAll();
      writeCounts([null, null]);
      targets = [];
    },
  };
}
