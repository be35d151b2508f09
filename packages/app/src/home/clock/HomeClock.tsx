import { Fragment } from "react";
import { translate } from "../../i18n/translate";
import { homeDateLabel, homeGreeting, localizedWeatherCityName, type WeatherView } from "../../state/weather";
import { isNightAt, partOfDay, zonedNow } from "../../util/day";
import "./HomeClock.css";
import { WeatherGlyph } from "./WeatherGlyph";

export interface HomeClockProps {
  readonly now: Date;
  readonly weather: WeatherView | undefined;
  /** Whether the weather is to be read here, not only seen in the backdrop. */
  readonly info: boolean;
  readonly running: number;
  readonly approvals: number;
  readonly hasRecap: boolean;
  readonly onToggleRecap: () => void;
}

const twoDigits = (value: number) => String(value).padStart(2, "0");

/** Time, weather and what goes on; a press sums the day up. */
export function HomeClock(props: HomeClockProps) {
  const { now, weather, info, running, approvals, hasRecap, onToggleRecap } = props;
  const outside = zonedNow(now, weather?.timeZone);
  const isNight = isNightAt(outside, weather?.sunrise, weather?.sunset);
  const shown = info ? weather : undefined;
  const clock = shown ? outside : now;
  const facts = shown
    ? ([`${shown.tempC}°`, translate(`ws.weather.${shown.code}`), localizedWeatherCityName(shown.city)] as const)
    : undefined;
  const recap = () => {
    if (isNight) return translate("home.recapNight");
    if (running === 0 && approvals === 0) return translate("home.recapQuiet");
    return translate("home.recapDay", { busy: running, appr: approvals });
  };
  return (
    <button
      type="button"
      className="wdg-clock"
      data-testid="home-clock"
      data-part={partOfDay(outside, weather?.sunrise, weather?.sunset)}
      data-tip={
        shown && facts
          ? translate("ws.weather.updated", {
              weather: facts[1],
              temp: shown.tempC,
              city: facts[2],
              updated: shown.updated,
            })
          : undefined
      }
      aria-expanded={hasRecap}
      onClick={onToggleRecap}
    >
      {shown && <WeatherGlyph code={shown.code} night={isNight} size={58} />}
      <span className="wc-body">
        <time className="wc-time">{`${twoDigits(clock.getHours())}:${twoDigits(clock.getMinutes())}`}</time>
        <span className="wc-greet">{`${homeGreeting(clock)} · ${homeDateLabel(clock)}`}</span>
        {facts && (
          <span className="wc-meta">
            {facts.map((fact, index) => (
              <Fragment key={fact}>
                {index > 0 && <i aria-hidden="true" />}
                {fact}
              </Fragment>
            ))}
          </span>
        )}
        {running > 0 && <span className="wc-meta">{translate("home.busyRun", { n: running })}</span>}
        {hasRecap && <span className="wc-recap">{recap()}</span>}
      </span>
    </button>
  );
}
