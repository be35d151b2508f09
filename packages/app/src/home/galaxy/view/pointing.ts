import { useSyncExternalStore } from "react";
import { createStore, type Store } from "../../../util/store";
import type { GalaxyLayout } from "../engine/model";

interface Pointed {
  readonly project?: string;
  readonly cluster?: string;
}

/** What the pointer and the keyboard point at. */
export interface GalaxyPointing extends Store<{ readonly pointer: Pointed; readonly keyboard: Pointed }> {
  /** With `byKeyboard` it also holds while the pointer is elsewhere. */
  project(id: string | undefined, byKeyboard: boolean): void;
  cluster(id: string | undefined, byKeyboard: boolean): void;
  clear(): void;
  clearKeyboard(): void;
}

const NOTHING: Pointed = {};

export function createGalaxyPointing(canHover: () => boolean): GalaxyPointing {
  const store = createStore({ pointer: NOTHING, keyboard: NOTHING });
  const set = (next: Pointed, byKeyboard: boolean) =>
    store.update((last) => (byKeyboard ? { ...last, keyboard: next } : { ...last, pointer: next }));
  return {
    ...store,
    project(id, byKeyboard) {
      if (id === undefined) set(NOTHING, byKeyboard);
      else if (byKeyboard || canHover()) set({ project: id }, byKeyboard);
    },
    cluster: (id, byKeyboard) => set(id === undefined ? NOTHING : { cluster: id }, byKeyboard),
    clear: () => store.set({ pointer: NOTHING, keyboard: NOTHING }),
    clearKeyboard: () => store.update((last) => (last.keyboard === NOTHING ? last : { ...last, keyboard: NOTHING })),
  };
}

/** The project and the cluster that light up; the keyboard wins. */
interface GalaxyLight {
  readonly project: string | undefined;
  readonly cluster: string | undefined;
}
export type GalaxyLightStore = Store<GalaxyLight>;

/** What is pointed at, in this layout. */
export function createGalaxyLight(pointing: GalaxyPointing, { nodes }: GalaxyLayout): GalaxyLightStore {
  const nodeOf = (id: string | undefined) => (id === undefined ? undefined : nodes.find((node) => node.id === id));
  const read = ({ pointer, keyboard }: ReturnType<GalaxyPointing["getSnapshot"]>): GalaxyLight => {
    const node = nodeOf(keyboard.project ?? pointer.project);
    return {
      project: node?.id,
      cluster: keyboard.cluster ?? nodeOf(keyboard.project)?.clusterId ?? pointer.cluster ?? node?.clusterId,
    };
  };
  let known = pointing.getSnapshot();
  let light = read(known);
  return {
    subscribe: pointing.subscribe,
    getSnapshot() {
      const now = pointing.getSnapshot();
      if (now !== known) light = read(now);
      known = now;
      return light;
    },
  };
}

/** A value read from the light. The component renders only when it changes. */
export const useLight = <T extends string | boolean | undefined>(
  light: GalaxyLightStore,
  read: (light: GalaxyLight) => T,
): T => useSyncExternalStore(light.subscribe, () => read(light.getSnapshot()));
