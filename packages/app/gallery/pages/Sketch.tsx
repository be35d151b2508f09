/*
 * Displays the hand-drawn icons at two sizes, followed by a ruled heading, three marked notes and
 * a tally. The icon list comes from the stroke table itself, so a new entry there appears here
 * without further work.
 */
import { BoardRule, NoteRedRing, NoteStrike, NoteWave } from "../../src/ui/sketch/decorations";
import { HAND_DRAWN_STROKES, HandDrawnIcon, type HandDrawnIconName } from "../../src/ui/sketch/HandDrawnIcon";
import { seededFraction } from "../../src/ui/sketch/seededFraction";
import { TallyMarks } from "../../src/ui/sketch/TallyMarks";
import { useSay } from "../useSay";

export const title = "Hand-drawn kit";

/**
 * Object.keys yields plain strings, and this guard narrows them to icon names for the filter. The
 * in operator also finds inherited names, so use it on keys taken from the table rather than on
 * arbitrary text.
 */
const isIcon = (name: string): name is HandDrawnIconName => name in HAND_DRAWN_STROKES;

export default function Sketch() {
  const say = useSay();
  // The text also serves as key and as seed for the tilt, so the notes need different texts.
  const notes = [
    { text: say("Gauge drifts in winter", "冬季水位计漂移"), mark: <NoteWave /> },
    { text: say("Old station table", "旧站点表"), mark: <NoteStrike /> },
    { text: say("Tiles flicker", "瓦片闪烁"), mark: <NoteRedRing /> },
  ];
  // The tilt is the fraction times 4, minus 2: a fraction of 0.75 gives 1 degree, and 0 gives -2.
  // Since it is computed from the text, a note keeps its angle between renders but may take
  // another when the language changes.
  return (
    <div style={{ display: "grid", gap: 24, padding: 32, maxWidth: 720 }}>
      <p style={{ display: "flex", flexWrap: "wrap", gap: 24, alignItems: "end" }}>
        {Object.keys(HAND_DRAWN_STROKES)
          .filter(isIcon)
          .map((name) => (
            <span key={name} style={{ display: "grid", justifyItems: "center", fontSize: "var(--fs-12)" }}>
              <HandDrawnIcon name={name} size={44} />
              <HandDrawnIcon name={name} />
              {name}
            </span>
          ))}
      </p>
      <div>
        <h2>{say("Project brief", "项目简报")}</h2>
        <BoardRule />
      </div>
      <div style={{ display: "flex", gap: 40 }}>
        {notes.map(({ text, mark }) => (
          <div key={text} style={{ position: "relative", padding: 12, rotate: `${seededFraction(text) * 4 - 2}deg` }}>
            {text}
            {mark}
          </div>
        ))}
        <TallyMarks done={6} total={12} />
      </div>
    </div>
  );
}
