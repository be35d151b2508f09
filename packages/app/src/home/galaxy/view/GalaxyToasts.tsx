import { Check, Undo2 } from "lucide-react";
import { useEffect, useState } from "react";
import { type MessageDescriptor, resolveMessage, translate, translatePhrase } from "../../../i18n/translate";
import type { useProjectGroups } from "../../../state/projectGroupStore";
import { Button } from "../../../ui/Button";
import { useStoreValue } from "../../../ui/hooks";
import type { Store } from "../../../util/store";
import type { Point } from "../engine/model";
import type { GalaxyInteraction } from "../placement/useGalaxyInteraction";

const TOAST_MS = 10_000;

/** True for a while after the value has changed. */
function useFresh(value: unknown): boolean {
  const [old, setOld] = useState<unknown>();
  useEffect(() => {
    const timer = setTimeout(() => setOld(value), TOAST_MS);
    return () => clearTimeout(timer);
  }, [value]);
  return old !== value;
}

interface GalaxyToastsProps {
  readonly interaction: GalaxyInteraction;
  readonly message: string | MessageDescriptor;
  readonly groups: ReturnType<typeof useProjectGroups>;
}

/** Says at the pointer what letting go would do. */
function DragHint({ text, place }: { readonly text: string; readonly place: Store<Point> }) {
  const { x, y } = useStoreValue(place);
  return (
    <div
      className="galaxy-drag-ghost galaxy-drag-hint"
      data-testid="galaxy-drag-ghost"
      style={{ translate: `${x}px ${y}px` }}
    >
      {text}
    </div>
  );
}

/** The hint at the pointer while something is dragged, and what came of it. */
export function GalaxyToasts({ interaction, message, groups }: GalaxyToastsProps) {
  const { feedback, error } = interaction;
  const isFresh = useFresh(groups.galaxy);
  const text = translatePhrase(resolveMessage(message));
  return (
    <>
      {feedback && !feedback.groupID && (
        <DragHint text={translatePhrase(feedback.text)} place={interaction.hintPlace} />
      )}
      <div className="galaxy-toasts">
        {!feedback && error && (
          <p role="alert" className="galaxy-toast galaxy-placement-error" data-testid="galaxy-placement-error">
            {translatePhrase(error)}
          </p>
        )}
        {text && (
          <p role="alert" className="galaxy-toast galaxy-placement-error">
            {text}
          </p>
        )}
        {groups.error ? (
          <p role="alert" className="galaxy-toast">
            {groups.error}
          </p>
        ) : (
          groups.canUndo &&
          isFresh && (
            <p role="status" className="galaxy-toast">
              <Check className="i i-s" />
              {translate("home.galaxy.moved")}
              <Button size="s" data-testid="galaxy-undo" onClick={groups.undo}>
                <Undo2 className="i i-s" />
                {translate("home.galaxy.undo")}
              </Button>
            </p>
          )
        )}
      </div>
    </>
  );
}
