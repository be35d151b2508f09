import { useEffect, useMemo, useState } from "react";
import type { GalaxyArrangeRequest } from "../engine/arrange";
import type { GalaxyLayout } from "../engine/model";
import { startGalaxyArrange } from "../placement/arrangeClient";

/** Until the page has been measured. */
const FIRST_DELAY_MS = 60;
const RESIZE_DELAY_MS = 250;

interface Arrangement {
  readonly topology: string;
  readonly key: string;
  readonly layout: GalaxyLayout;
}

/** Who comes back finds the picture as it was. */
let last: Arrangement | undefined;

/**
 * As long as the user hasn't moved anything, the galaxy arranges itself for the room there is, in the background. The
 * places don't depend on what was opened lately: a project stays where it was. Without a request nothing is arranged.
 */
export function useSelfArrangement(
  draft: GalaxyLayout,
  request: Pick<GalaxyArrangeRequest, "size" | "options" | "fitLabels"> | undefined,
) {
  const [arrangement, setArrangement] = useState(last);
  const [failedKey, setFailedKey] = useState<string>();
  const topology = JSON.stringify(draft.clusters.map(({ id, label, visibleIds }) => [id, label, visibleIds]));
  const key = JSON.stringify([topology, request?.options, [...(request?.fitLabels ?? [])]]);
  const isFirst = arrangement?.topology !== topology;
  const isWanted = request !== undefined && arrangement?.key !== key && failedKey !== key;
  // Until a new project has its place, the others keep theirs.
  const known = request && (isWanted || !isFirst) ? arrangement : undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for draft and request
  useEffect(() => {
    if (!isWanted) return;
    let stop = () => {};
    const start = () => {
      const options = { ...request.options, sizeByOpened: false, centerByOpened: false };
      stop = startGalaxyArrange({ ...request, options, layout: draft, usage: new Map(), now: 0 }, (reply) => {
        if ("error" in reply) return setFailedKey(key);
        last = { topology, key, layout: reply.result.layout };
        setArrangement(last);
      });
    };
    const timer = setTimeout(start, isFirst ? FIRST_DELAY_MS : RESIZE_DELAY_MS);
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, [isWanted, key]);
  const layout = useMemo(() => {
    if (!known) return draft;
    const radii = new Map(draft.nodes.map(({ id, r }) => [id, r]));
    return { ...known.layout, nodes: known.layout.nodes.map((node) => ({ ...node, r: radii.get(node.id) ?? node.r })) };
  }, [draft, known]);
  return { layout, isArranging: isWanted && !known };
}
