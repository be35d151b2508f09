import { once } from "../../util/once";
import { loadBrandPicture, subscribeAnimationFrames } from "./animationFrames";
import markStar from "./mark-star.svg";
import { createOrbitAnimator, createSheenClock, ORBIT_PERIOD_MS, type OrbitFrame, sheenFrame } from "./orbitMotion";
import ringMaterial from "./ring-material.svg";
import { createRingFilm, type RingFilm } from "./ringFilm";
import { type OrbitPose, TAU } from "./ringGeometry";
import { type AffineMatrix, planeMatrixForPose } from "./ringPose";

export interface OrbitAnimationController {
  setPaused(paused: boolean): void;
  setActive(active: boolean): void;
  dispose(): void;
}

// Marks that show the same pose in one frame share its matrix.
const frameMatrices = new Map<string, AffineMatrix>();
let matricesOf = -1;

function matrixInFrame(pose: OrbitPose, frameTime: number): AffineMatrix {
  if (frameTime !== matricesOf) {
    frameMatrices.clear();
    matricesOf = frameTime;
  }
  const key = `${pose.spin}:${pose.tilt}:${pose.bank}`;
  let matrix = frameMatrices.get(key);
  if (!matrix) {
    matrix = planeMatrixForPose(pose);
    frameMatrices.set(key, matrix);
  }
  return matrix;
}

/**
 * Moves the parts of one mark. It writes an attribute only when its value changes, and runs only while it is seen. Once
 * a small mark has its film, that turns in place of the parts.
 */
export function createOrbitAnimationController(root: HTMLElement): OrbitAnimationController {
  const find = (mark: string): SVGElement | null => root.querySelector<SVGElement>(`[${mark}]`);
  const master = find("data-orbit-master");
  const composition = find("data-orbit-composition");
  const live = find("data-orbit-live");
  const plane = find("data-orbit-plane");
  const sheenGradient = find("data-orbit-sheen-gradient");
  const sheens = [...root.querySelectorAll<SVGElement>("[data-orbit-sheen]")];

  const animator = createOrbitAnimator();
  const sheen = createSheenClock();
  const motion = window.matchMedia("(prefers-reduced-motion: reduce)");
  const listening = new AbortController();

  let visible = !("IntersectionObserver" in window);
  let disposed = false;
  let active = false;
  let paused = false;
  let stopFrames: (() => void) | undefined;
  let lastFrameTime: number | undefined;
  /** Undefined until the pictures are loaded. */
  let film: RingFilm | undefined;
  /** What the markup says now. At first it is the mark at rest, so that such a mark changes nothing. */
  const written: {
    sheenOpacity: number;
    sheenX?: number;
    state: OrbitFrame["state"];
    pose?: OrbitPose;
    material?: number | undefined;
  } = { sheenOpacity: 0, state: "idle" };

  const showMaterial = (material: number): void => {
    const whole = material === 1;
    if (composition) composition.style.isolation = whole ? "auto" : "isolate";
    if (master) {
      master.style.visibility = whole ? "hidden" : "visible";
      master.style.opacity = String(1 - material);
    }
    if (live) {
      live.style.opacity = String(material);
      // Both pictures add up while one fades into the other, so the mark never darkens.
      live.style.mixBlendMode = whole ? "normal" : "plus-lighter";
    }
  };

  const render = (frame: OrbitFrame, frameTime = -1, elapsedMs = 0): void => {
    const { x, opacity } = sheen.advance(elapsedMs, frame.state);
    if (opacity !== written.sheenOpacity) {
      written.sheenOpacity = opacity;
      for (const group of sheens) {
        group.setAttribute("opacity", String(opacity));
        group.style.display = opacity === 0 ? "none" : "";
      }
    }
    if (opacity > 0 && x !== written.sheenX) {
      written.sheenX = x;
      sheenGradient?.setAttribute("gradientTransform", `translate(${x} 512) rotate(17)`);
    }
    const idle = frame.state === "idle";
    if (frame.state !== written.state) {
      written.state = frame.state;
      root.setAttribute("data-orbit-state", frame.state);
      if (live) live.style.display = idle ? "none" : "";
      if (idle) {
        if (composition) composition.style.isolation = "auto";
        if (master) {
          master.style.visibility = "visible";
          master.style.opacity = "1";
        }
        if (live) {
          live.style.opacity = "0";
          live.style.mixBlendMode = "normal";
        }
        written.material = undefined;
      }
    }
    if (idle) return;

    const { pose, material } = frame;
    const last = written.pose;
    if (pose.spin !== last?.spin || pose.tilt !== last.tilt || pose.bank !== last.bank) {
      written.pose = pose;
      plane?.setAttribute("transform", `matrix(${matrixInFrame(pose, frameTime).join(" ")})`);
    }
    if (material !== written.material) {
      written.material = material;
      showMaterial(material);
    }
  };

  const stop = (): void => {
    stopFrames?.();
    stopFrames = undefined;
    lastFrameTime = undefined;
  };

  const onFrame = (frameTime: number): void => {
    const elapsedMs = lastFrameTime === undefined ? 0 : Math.max(0, frameTime - lastFrameTime);
    lastFrameTime = frameTime;
    const frame = animator.advance(elapsedMs);
    render(frame, frameTime, elapsedMs);
    if (!animator.running) stop();
    if (frame.state === "orbiting" && film?.isReady()) startFilm(film, (frame.pose.spin / TAU) * ORBIT_PERIOD_MS);
  };

  const startFilm = (ready: RingFilm, orbitMs: number): void => {
    // After a break the light band may be at another place than in the film: nothing jumps while neither shows it.
    if (written.sheenOpacity !== 0 || sheenFrame(orbitMs).opacity !== 0) return;
    ready.play(orbitMs, update);
    if (live) live.style.display = "none";
    stop();
  };

  const endFilm = (): void => {
    const playedMs = film?.stop();
    if (playedMs === undefined) return;
    if (live) live.style.display = "";
    render(animator.advance(playedMs), -1, playedMs);
  };

  const update = (): void => {
    if (disposed) return;
    endFilm();
    const seen = visible && !document.hidden;
    root.setAttribute("data-orbit-reduced", String(motion.matches));
    root.setAttribute("data-orbit-visible", String(seen));
    root.setAttribute("data-orbit-paused", String(paused));
    if (motion.matches) {
      stop();
      render(animator.reset());
      return;
    }
    if (paused) {
      stop();
      return;
    }
    if (!film || !seen) {
      stop();
      if (!active) render(animator.reset());
      return;
    }
    render(animator.setActive(active));
    if (!animator.running) stop();
    else stopFrames ??= subscribeAnimationFrames(onFrame);
  };

  const sights =
    "IntersectionObserver" in window
      ? new IntersectionObserver((entries) => {
          const entry = entries.at(-1);
          visible = entry?.isIntersecting === true && entry.intersectionRatio > 0;
          update();
        })
      : undefined;
  sights?.observe(root);
  motion.addEventListener("change", update, { signal: listening.signal });
  document.addEventListener("visibilitychange", update, { signal: listening.signal });

  const loadPictures = once(() =>
    Promise.all([loadBrandPicture(ringMaterial), loadBrandPicture(markStar)]).then(
      ([material, star]) => {
        film = createRingFilm(root, { material, star });
        update();
      },
      (error: unknown) => {
        if (disposed) return;
        root.setAttribute("data-orbit-error", "asset");
        console.error("Orvane logo animation could not load its artwork", error);
      },
    ),
  );
  // Loads the pictures when the browser is idle, so that a mark at rest doesn't slow down the start of the page.
  const rest = requestIdleCallback(() => loadPictures());
  update();

  return {
    setPaused(next) {
      paused = next;
      update();
    },
    setActive(next) {
      active = next;
      if (active) loadPictures();
      update();
    },
    dispose() {
      disposed = true;
      cancelIdleCallback(rest);
      stop();
      film?.stop();
      sights?.disconnect();
      listening.abort();
    },
  };
}
