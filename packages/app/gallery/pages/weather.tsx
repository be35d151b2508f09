import { useState } from "react";
import { Select, Switch } from "../../src/ui/Choice";
import { WeatherBackdrop } from "../../src/weather/page/WeatherBackdrop";
import { homeSceneInteractiveStyle } from "../../src/weather/scene/foreground";
import type { DayPart, WeatherPresentation } from "../../src/weather/scene/types";
import "./weather.css";

export const title = "Weather behind the home view";

const CODES = ["clear", "partly-cloudy", "cloudy", "overcast", "rain", "thunder", "snow", "fog"];
const PARTS: readonly DayPart[] = ["day", "dawn", "dusk", "night"];
const optionsOf = (values: readonly string[]) => values.map((value) => ({ value, label: value }));

/** Every weather at every part of the day, with a few texts that must stay readable. */
export default function Weather() {
  const query = new URLSearchParams(location.search);
  const [code, setCode] = useState(query.get("code") ?? "partly-cloudy");
  const [part, setPart] = useState(PARTS.find((one) => one === query.get("part")) ?? "day");
  const [fx, setFx] = useState(true);
  const [presentation, setPresentation] = useState<WeatherPresentation | null>(null);
  return (
    <div
      className="home-stage gallery-weather"
      data-weather-active={presentation?.enabled ? "true" : undefined}
      data-weather-tone={presentation?.tone}
      data-weather-foreground={presentation?.foreground.id}
      style={presentation?.enabled ? homeSceneInteractiveStyle(presentation.foreground) : undefined}
    >
      <WeatherBackdrop
        code={code}
        part={part}
        night={part === "night"}
        fx={fx}
        onPresentationChange={setPresentation}
      />
      <div className="samples">
        <span className="wc-time num">09:41</span>
        <span data-home-scene-role="primary" data-home-scene-surface="label">
          {code}, {part}
        </span>
        <span data-home-scene-role="secondary" data-home-scene-surface="label">
          Import the 2024 survey
        </span>
      </div>
      <div className="choices">
        <Select label="Weather" value={code} options={optionsOf(CODES)} onChange={setCode} />
        <Select
          label="Part of the day"
          value={part}
          options={optionsOf(PARTS)}
          onChange={(value) => setPart(PARTS.find((one) => one === value) ?? "day")}
        />
        <Switch checked={fx} onChange={setFx} label="Draw it" />
      </div>
    </div>
  );
}
