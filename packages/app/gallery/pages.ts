import type { ComponentType } from "react";

/** What a file in `pages/` exports: the view as default, and a title for the list. */
export interface GalleryPage {
  default: ComponentType;
  title?: string;
}

const files = import.meta.glob<GalleryPage>("./pages/*.tsx");

/** Loaders by page name: `pages/Kit.tsx` is "kit". */
export const PAGES: ReadonlyMap<string, () => Promise<GalleryPage>> = new Map(
  Object.entries(files)
    .map(([path, load]) => [path.replace(/^.*\/|\.tsx$/g, "").toLowerCase(), load] as const)
    .sort(([a], [b]) => a.localeCompare(b)),
);
