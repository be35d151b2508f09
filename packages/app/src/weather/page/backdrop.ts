import { createStore, type Store } from "../../util/store";
import type { WeatherRendererStats, WeatherViewSize } from "../renderer/protocol";
import { selectWeatherForegroundProfile } from "../scene/foreground";
import { weatherInputKey } from "../scene/scene";
import type { WeatherPresentation, WeatherSceneInput } from "../scene/types";
import { candidateIdentity, createCandidate, type WeatherCandidate } from "./candidate";
import { createForegroundLink } from "./foregroundLink";
import { forgetWeatherImage, openWeatherImage, preloadWeatherImages, settleImage } from "./images";
import {
  createWeatherSceneController,
  type WeatherSceneController,
  type WeatherSceneControllerOptions,
} from "./sceneController";

interface BackdropView {
  readonly shown: WeatherCandidate | undefined;
  /** Drawn invisibly, until its pictures are ready. */
  readonly pending: WeatherCandidate | undefined;
}

interface BackdropWish {
  readonly input: WeatherSceneInput;
  readonly isActive: boolean;
}

export interface WeatherBackdropModel extends Store<BackdropView> {
  readonly update: (wish: BackdropWish) => void;
  /** Brings the live renderer to these elements. Returns the function that takes it away. */
  readonly attach: (element: HTMLElement, surface: HTMLElement) => () => void;
  /** The pending candidate's images are in the page now. */
  readonly reveal: (candidate: WeatherCandidate, images: readonly HTMLImageElement[]) => Promise<void>;
  readonly imageFailed: (candidate: WeatherCandidate, url: string) => void;
}

export interface WeatherBackdropParts {
  readonly onPresentationChange: (presentation: WeatherPresentation | null) => void;
  readonly createRenderer?: WeatherSceneControllerOptions["createRenderer"];
}

/** So that the next backdrop can prepare its scene before it is measured. */
let lastSize: WeatherViewSize | undefined;

const withoutWeather = (input: WeatherSceneInput): WeatherSceneInput => ({ ...input, code: null });

const withProfile = (candidate: WeatherCandidate, transitioning: boolean): WeatherCandidate => {
  const { input, presentation } = candidate;
  const foreground = selectWeatherForegroundProfile(presentation.tone, `${input.code}-${input.part}`, transitioning);
  return { ...candidate, presentation: { ...presentation, foreground } };
};

const looksAlike = (a: WeatherCandidate | undefined, b: WeatherCandidate | undefined) =>
  a === b ||
  (a !== undefined &&
    b !== undefined &&
    candidateIdentity(a) === candidateIdentity(b) &&
    a.presentation.foreground.id === b.presentation.foreground.id);

/**
 * What a backdrop shows, and when it changes. A new scene takes the old one's place only when all its pictures are decoded;
 * with a live renderer, when that one is ready too.
 */
export function createWeatherBackdrop({
  onPresentationChange,
  createRenderer,
}: WeatherBackdropParts): WeatherBackdropModel {
  const view = createStore<BackdropView>({ shown: undefined, pending: undefined });
  let wish: BackdropWish = { input: { code: null, part: "day", night: false }, isActive: false };
  let viewport: WeatherViewSize | undefined;
  let controller: WeatherSceneController | undefined;
  let link: ReturnType<typeof createForegroundLink> | undefined;
  let element: HTMLElement | undefined;
  let preparing = new AbortController();
  /** The newest candidate whose pictures are ready. */
  let presented: WeatherCandidate | undefined;
  /** The live renderer is not in charge. */
  let isStatic = false;
  let isFading = false;
  let hasEntered = false;
  let endEntrance = () => {};

  const isWanted = (key: string | null) => wish.isActive && key === weatherInputKey(wish.input);

  const replaceShown = (next: WeatherCandidate | undefined) => {
    const { shown } = view.getSnapshot();
    if (!looksAlike(shown, next)) view.update((last) => ({ ...last, shown: next }));
    link?.show(view.getSnapshot().shown);
    onPresentationChange(next?.presentation ?? null);
  };

  const show = (candidate: WeatherCandidate | undefined) => {
    if (candidate && !isWanted(candidate.key)) return;
    if (!candidate) endEntrance();
    replaceShown(candidate);
  };

  const setPending = (pending: WeatherCandidate | undefined) => {
    if (view.getSnapshot().pending !== pending) view.update((last) => ({ ...last, pending }));
  };

  const enterStatic = () => {
    isStatic = true;
    isFading = false;
    link?.enterStatic();
  };

  const leaveStatic = (transitioning: boolean) => {
    isStatic = false;
    isFading = transitioning;
    link?.leaveStatic();
  };

  /** A picture is missing: no weather at all looks better than half of it. */
  const giveUp = () => {
    preparing.abort();
    presented = undefined;
    setPending(undefined);
    controller?.update(withoutWeather(wish.input));
    show(undefined);
  };

  const prepare = async () => {
    preparing.abort();
    preparing = new AbortController();
    const { signal } = preparing;
    presented = undefined;
    setPending(undefined);
    const { input, isActive } = wish;
    if (!isActive) {
      show(undefined);
      controller?.update(withoutWeather(input));
      return;
    }
    if (!viewport) return;
    const candidate = createCandidate(input, viewport);
    const urls = [...new Set(candidate.presentation.fallbackLayers.map((layer) => layer.url))];
    // Errors come again when the images are put into the page.
    preloadWeatherImages(urls, signal).catch(() => {});
    const { shown } = view.getSnapshot();
    if (shown && shown.key !== candidate.key) {
      // Text colours that only fit the old scene end while the scene changes.
      const foreground = selectWeatherForegroundProfile(shown.presentation.tone);
      replaceShown({ ...shown, presentation: { ...shown.presentation, foreground } });
    }
    if (shown) controller?.update(shown.input);
    try {
      await Promise.all(urls.map(openWeatherImage));
      if (!signal.aborted) setPending(candidate);
    } catch {
      if (!signal.aborted) giveUp();
    }
  };

  /** Lets the first weather fade in, over the stage as well. */
  const enter = () => {
    if (hasEntered || !element) return;
    hasEntered = true;
    const reduced = matchMedia("(prefers-reduced-motion: reduce)");
    if (reduced.matches) return;
    const entering = [element, element.parentElement].filter((one) => one !== null);
    const listening = new AbortController();
    const { signal } = listening;
    endEntrance = () => {
      listening.abort();
      for (const one of entering) delete one.dataset["weatherEntering"];
      endEntrance = () => {};
    };
    for (const one of entering) one.dataset["weatherEntering"] = "true";
    const onAnimation = (event: AnimationEvent) => {
      if (event.animationName === "weather-first-reveal") endEntrance();
    };
    element.addEventListener("animationend", onAnimation, { signal });
    element.addEventListener("animationcancel", onAnimation, { signal });
    reduced.addEventListener("change", () => endEntrance(), { signal });
  };

  const onStateChange = (phase: WeatherRendererStats["phase"], inputKey: string | null, transitioning: boolean) => {
    if (phase === "lost") enterStatic();
    if (phase !== "ready") return;
    if (presented && presented.key === inputKey && isWanted(inputKey)) {
      leaveStatic(transitioning);
      show(withProfile(presented, transitioning));
      return true;
    }
    if (view.getSnapshot().shown?.key === inputKey && isWanted(inputKey)) {
      leaveStatic(transitioning);
      return true;
    }
    enterStatic();
    return false;
  };

  const setViewport = (size: WeatherViewSize) => {
    if (size.width > 0 && size.height > 0) lastSize = size;
    const isSame = viewport?.width === size.width && viewport.height === size.height && viewport.dpr === size.dpr;
    if (isSame) return;
    viewport = size.width > 0 && size.height > 0 ? size : undefined;
    void prepare();
  };

  return {
    getSnapshot: view.getSnapshot,
    subscribe: view.subscribe,
    update(next) {
      const wasActive = wish.isActive;
      wish = next;
      if (next.isActive !== wasActive) {
        if (next.isActive) link?.start();
        else link?.stop();
      }
      void prepare();
    },
    attach(host, surface) {
      element = host;
      viewport = lastSize;
      isStatic = false;
      link = createForegroundLink(host);
      if (wish.isActive) link.start();
      controller = createWeatherSceneController(
        host,
        surface,
        { code: null, part: "day", night: false },
        {
          ...(createRenderer && { createRenderer }),
          onSize: setViewport,
          onStateChange,
          onSample: (stats) => link?.observe(stats),
          onUnavailable() {
            if (presented) show(presented);
            enterStatic();
          },
        },
      );
      void prepare();
      return () => {
        preparing.abort();
        endEntrance();
        controller?.dispose();
        controller = undefined;
        link?.stop();
        link = undefined;
        element = undefined;
        viewport = undefined;
        presented = undefined;
        view.set({ shown: undefined, pending: undefined });
        onPresentationChange(null);
      };
    },
    async reveal(candidate, images) {
      // The candidate was replaced after it was rendered: a failure of its images doesn't concern the next one.
      if (candidate !== view.getSnapshot().pending) return;
      const { signal } = preparing;
      try {
        if (images.length !== candidate.presentation.fallbackLayers.length) throw new Error("Missing weather layers");
        await Promise.all(images.map((image) => settleImage(image, signal)));
      } catch {
        if (!signal.aborted) giveUp();
        return;
      }
      if (signal.aborted || !isWanted(candidate.key)) return;
      enter();
      const ready = withProfile(candidate, !isStatic && isFading);
      presented = ready;
      const { shown } = view.getSnapshot();
      // Otherwise the live renderer still shows the old scene: it says when it is ready.
      if (!shown || shown.key === ready.key || isStatic) show(ready);
      controller?.update(ready.input);
    },
    imageFailed(candidate, url) {
      if (!wish.isActive) return;
      if (!isWanted(candidate.key) && candidate.key !== view.getSnapshot().shown?.key) return;
      forgetWeatherImage(url);
      giveUp();
    },
  };
}
