import type { DayPart, WeatherPresentation } from "../scene/types";

export interface WeatherBackdropProps {
  readonly code: string | null;
  readonly part: DayPart;
  readonly night: boolean;
  /** The user wants the weather drawn. */
  readonly fx: boolean;
  readonly onPresentationChange: (presentation: WeatherPresentation | null) => void;
}

export function WeatherBackdrop(_props: WeatherBackdropProps) {
  return null;
}
