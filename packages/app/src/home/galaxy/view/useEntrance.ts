import { type RefObject, useCallback, useEffect, useRef } from "react";
import type { GalaxyLayout } from "../engine/model";

const MAX_ANIMATIONS = 24;

/** Planets that are new, or have moved, light up one after the other. Returns the function that ends it. */
export function useEntrance(rootRef: RefObject<HTMLElement | null>, layout: GalaxyLayout, enabled: boolean) {
  const known = useRef<ReadonlyMap<string, string>>(new Map());
  const running = useRef<Animation[]>([]);
  const stop = useCallback(() => {
    for (const animation of running.current) animation.cancel();
    running.current = [];
  }, []);
  useEffect(() => {
    stop();
    const last = known.current;
    known.current = new Map(layout.nodes.map(({ id, clusterId, x, y, r }) => [id, `${clusterId}:${x}:${y}:${r}`]));
    if (!enabled) return;
    const planets = rootRef.current?.querySelectorAll<HTMLElement>(".galaxy-project[data-node]") ?? [];
    for (const planet of planets) {
      const id = planet.dataset["node"] ?? "";
      const core = planet.querySelector(".galaxy-planet-core");
      if (!core || last.get(id) === known.current.get(id)) continue;
      if (running.current.length >= MAX_ANIMATIONS) break;
      const animation = core.animate([{ opacity: 0.25 }, { opacity: 1 }], {
        duration: 280,
        delay: 6 * running.current.length,
        fill: "backwards",
        easing: "cubic-bezier(.2,.8,.2,1)",
      });
      running.current.push(animation);
    }
  }, [rootRef, layout, enabled, stop]);
  useEffect(() => stop, [stop]);
  return stop;
}
