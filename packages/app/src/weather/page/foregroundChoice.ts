import { contrastRatio, relativeLuminance } from "../../util/colour";

export type ForegroundRole = "primary" | "secondary" | "interactive";
export type Rgb = readonly number[];

export interface ForegroundChoice {
  readonly ink: "light" | "dark";
  readonly alpha: number;
  readonly minimumContrast: number;
  readonly meetsContrast: boolean;
}

const ENOUGH = 4.5;
/** A secondary text keeps a little more than it must, since the clouds behind it move on. */
const ENOUGH_FADED = 4.7;
const FAINTEST = 0.78;

const luminanceOf = ([red = 0, green = 0, blue = 0]: Rgb) => relativeLuminance(red, green, blue);

export const isColour = (sample: Rgb): boolean =>
  sample.length === 3 && sample.every((channel) => Number.isFinite(channel) && channel >= 0 && channel <= 1);

/** White or black ink for a text, by the colours that lie behind it. */
export function chooseAdaptiveForeground(
  samples: readonly Rgb[],
  role: ForegroundRole,
  previous?: ForegroundChoice,
): ForegroundChoice {
  const colours = samples.filter(isColour);
  if (colours.length === 0) {
    return { ink: previous?.ink ?? "light", alpha: 1, minimumContrast: 0, meetsContrast: false };
  }
  const luminances = colours.map(luminanceOf);
  const contrast = {
    light: contrastRatio(1, Math.max(...luminances)),
    dark: contrastRatio(0, Math.min(...luminances)),
  };
  const better = contrast.light >= contrast.dark ? "light" : "dark";
  const ink = previous && keepsInk(contrast[previous.ink], contrast[better]) ? previous.ink : better;
  const canFade = role === "secondary" && contrast[ink] >= ENOUGH_FADED;
  const alpha = canFade ? faintestAlpha((share) => blendedContrast(colours, ink, share)) : 1;
  const minimumContrast = alpha === 1 ? contrast[ink] : blendedContrast(colours, ink, alpha);
  return { ink, alpha, minimumContrast, meetsContrast: minimumContrast >= ENOUGH };
}

/** A text must not flicker between the inks while a cloud passes: the other one has to be clearly better. */
function keepsInk(current: number, better: number): boolean {
  const gain = better - current;
  return current >= ENOUGH ? gain < 0.8 : better < ENOUGH && gain < 0.35;
}

function blendedContrast(colours: readonly Rgb[], ink: "light" | "dark", alpha: number): number {
  const lift = ink === "light" ? alpha : 0;
  const ratios = colours.map((colour) =>
    contrastRatio(luminanceOf(colour.map((channel) => lift + channel * (1 - alpha))), luminanceOf(colour)),
  );
  return Math.min(...ratios);
}

function faintestAlpha(contrastAt: (alpha: number) => number): number {
  if (contrastAt(FAINTEST) >= ENOUGH_FADED) return FAINTEST;
  let failing = FAINTEST;
  let passing = 1;
  for (let round = 0; round < 12; round += 1) {
    const middle = (failing + passing) / 2;
    if (contrastAt(middle) >= ENOUGH_FADED) passing = middle;
    else failing = middle;
  }
  return Math.ceil(passing * 1000) / 1000;
}
