import { useState } from "react";
import { Button } from "../../src/ui/Button";
import { BrandMark } from "../../src/ui/brand/BrandMark";
import markGlyph from "../../src/ui/brand/mark-glyph.svg";
import { Wordmark } from "../../src/ui/brand/Wordmark";
import { useSay } from "../useSay";

export const title = "Brand mark";

const SIZES = [13, 14, 24, 32, 48, 64, 96, 320];

export default function Brand() {
  const say = useSay();
  const [busy, setBusy] = useState(true);
  const [paused, setPaused] = useState(false);
  return (
    <div style={{ padding: 24, display: "grid", gap: 24 }}>
      <p style={{ display: "flex", alignItems: "center", gap: 8 }}>
        <Button pressed={busy} onClick={() => setBusy(!busy)}>
          {say("Busy", "忙碌")}
        </Button>
        <Button pressed={paused} onClick={() => setPaused(!paused)}>
          {say("Paused", "暂停")}
        </Button>
        <Wordmark />
      </p>
      <p style={{ display: "flex", gap: 16, alignItems: "center", flexWrap: "wrap" }}>
        {SIZES.map((size) => (
          <BrandMark key={size} size={size} title="Orvane" />
        ))}
        <img src={markGlyph} width={96} height={96} alt="" />
      </p>
      <p style={{ display: "flex", gap: 16, alignItems: "center", flexWrap: "wrap" }} data-testid="live">
        {SIZES.map((size) => (
          <BrandMark key={size} size={size} busy={busy} paused={paused} />
        ))}
      </p>
    </div>
  );
}
