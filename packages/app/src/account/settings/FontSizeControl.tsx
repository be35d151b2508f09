import { RotateCcw } from "lucide-react";
import { useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { Range } from "../../ui/Choice";
import { isComposingKey } from "../../ui/layers";
import { clampFontSizePx, FONT_SIZE_MAX_PX, FONT_SIZE_MIN_PX } from "../../util/autoTheme";
import { SettingRow } from "./SettingRow";

const DEFAULT_PX = 14;

/** The size to store for a typed text; nothing when it is no number. */
function typedFontSize(text: string): number | undefined {
  return text.trim() === "" ? undefined : clampFontSizePx(Number(text));
}

export interface FontSizeControlProps {
  readonly id: string;
  readonly label: string;
  readonly hint: string;
  readonly value: number;
  readonly onChange: (value: number) => void;
}

/** A text size, with a slider and as a number. */
export function FontSizeControl({ id, label, hint, value, onChange }: FontSizeControlProps) {
  const [text, setText] = useState(String(value));
  const [shown, setShown] = useState(value);
  if (shown !== value) {
    setShown(value);
    setText(String(value));
  }
  const fieldRef = useRef<HTMLInputElement>(null);
  const applyFontSizeValue = (next: number | undefined) => {
    setText(String(next ?? value));
    if (next === undefined || next === value) return;
    // All texts above it grow too, as soon as the change is announced: the page scrolls along, so that the slider stays
    // under the pointer.
    const top = () => fieldRef.current?.getBoundingClientRect().top ?? 0;
    const before = top();
    onChange(next);
    queueMicrotask(() => fieldRef.current?.closest(".settings-page")?.scrollBy(0, top() - before));
  };
  const limits = { min: FONT_SIZE_MIN_PX, max: FONT_SIZE_MAX_PX };
  const reset = translate("ws.fontReset", { label });
  return (
    <SettingRow label={label} hint={`${hint} · ${FONT_SIZE_MIN_PX}–${FONT_SIZE_MAX_PX} px`}>
      {(hintID) => (
        <>
          <Range
            {...limits}
            label={translate("ws.fontAdjust", { label })}
            value={value}
            valueText={`${value} px`}
            className="font-range"
            onChange={(next) => applyFontSizeValue(clampFontSizePx(next))}
          />
          <input
            {...limits}
            ref={fieldRef}
            id={id}
            type="number"
            step={1}
            className="field num font-number"
            aria-label={label}
            aria-describedby={hintID}
            value={text}
            onChange={(event) => setText(event.currentTarget.value)}
            onBlur={() => applyFontSizeValue(typedFontSize(text))}
            onKeyDown={(event) => {
              if (event.key === "Enter" && !isComposingKey(event.nativeEvent)) applyFontSizeValue(typedFontSize(text));
            }}
          />
          <span className="muted">px</span>
          <Button icon tone="quiet" aria-label={reset} tip={reset} onClick={() => applyFontSizeValue(DEFAULT_PX)}>
            <RotateCcw className="i i-s" />
          </Button>
        </>
      )}
    </SettingRow>
  );
}
