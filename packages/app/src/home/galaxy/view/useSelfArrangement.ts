import { useEffect, useState } from "react";
import type { GalaxyArrangeRequest } from "../engine/arrange";
import type { GalaxyLayout } from "../engine/model";
import { startGalaxyArrange } from "../placement/arrangeClient";

const RESIZE_DELAY_MS = 250;

interface Arrangement {
  readonly draft: string;
  readonly key: string;
  readonly layout: GalaxyLayout;
}

/** Who comes back finds the picture as it was. */
let last: Arrangement | undefined;

/**
 * As long as the user hasn't moved anything, the galaxy arranges itself for the room there is, in the background. Takes
 * nothing when there is nothing to arrange.
 */
export function useSelfArrangement(layout: GalaxyLayout, request: Omit<GalaxyArrangeRequest, "layout"> | undefined) {
  const [arrangement, setArrangement] = useState(last);
  const [failedKey, setFailedKey] = useState<string>();
  const draft = request ? JSON.stringify(layout) : "";
  const key = request ? JSON.stringify([draft, request.options, [...(request.fitLabels ?? [])]]) : "";
  const known = arrangement?.draft === draft ? arrangement : undefined;
  const isFirst = known === undefined;
  const isWanted = request !== undefined && known?.key !== key && failedKey !== key;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for layout and request
  useEffect(() => {
    if (!isWanted) return;
    let stop = () => {};
    const start = () => {
      stop = startGalaxyArrange({ ...request, layout }, (reply) => {
        if ("error" in reply) return setFailedKey(key);
        last = { draft, key, layout: reply.result.layout };
        setArrangement(last);
      });
    };
    const timer = setTimeout(start, isFirst ? 0 : RESIZE_DELAY_MS);
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, [isWanted, key]);
  return { layout: (request && known?.layout) ?? layout, isArranging: isWanted && isFirst };
}
