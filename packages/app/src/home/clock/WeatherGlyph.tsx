import { useId } from "react";
import type { WeatherCode } from "../../state/weather";

const COLORS = {
  sunInner: "#ffe6a8",
  sunOuter: "#f0a32a",
  sunGlow: "#ffc247",
  sunRays: "#f5b33a",
  moonInner: "#f4f7ff",
  moonOuter: "#b9c6de",
  moonGlow: "#8fa8d6",
  cloudTop: "#ffffff",
  cloudBottom: "#c2cddd",
  cloudEdge: "#9fadc2",
  rain: "#6f9fd4",
  snow: "#e2ecfa",
  bolt: "#f5b33a",
};

/** Place, size and opacity of each cloud, the farthest first. */
const CLOUDS: Readonly<
  Record<WeatherCode, readonly (readonly [x: number, y: number, scale: number, opacity: number])[]>
> = {
  clear: [],
  fog: [],
  "partly-cloudy": [[3, 4, 0.86, 1]],
  rain: [[3, 4, 0.86, 1]],
  thunder: [[3, 4, 0.86, 1]],
  snow: [[3, 4, 0.86, 1]],
  overcast: [
    [-9, -4, 0.62, 0.6],
    [-1, -8, 0.72, 0.8],
    [6, 3, 0.9, 1],
  ],
};
const FOG_BARS = ["M12 40H50", "M17 48H46", "M14 56H52"];

interface BodyProps {
  readonly x: number;
  readonly y: number;
  readonly radius: number;
  readonly id: string;
}

function Moon({ x, y, radius, id }: BodyProps) {
  return (
    <>
      <defs>
        <radialGradient id={`${id}moon`} cx="36%" cy="30%" r="76%">
          <stop stopColor={COLORS.moonInner} />
          <stop offset="1" stopColor={COLORS.moonOuter} />
        </radialGradient>
        <mask id={`${id}crescent`}>
          <circle cx="30" cy="28" r="11.5" fill="#fff" />
          <circle cx="37.5" cy="22.5" r="10" fill="#000" />
        </mask>
      </defs>
      <g transform={`translate(${x} ${y}) scale(${radius / 11.5}) translate(-30 -28)`}>
        <circle cx="30" cy="28" r="11.5" fill={`url(#${id}moon)`} mask={`url(#${id}crescent)`} />
      </g>
      <circle cx={x - 3} cy={y + 3} r={0.17 * radius} fill={COLORS.moonOuter} opacity="0.45" />
      <circle cx={x - 5.5} cy={y - 2.5} r={0.11 * radius} fill={COLORS.moonOuter} opacity="0.35" />
    </>
  );
}

function Sun({ x, y, radius, id }: BodyProps) {
  const rays = Array.from({ length: 8 }, (_, index) => {
    const angle = (index * Math.PI) / 4;
    const at = (distance: number) =>
      `${(x + Math.cos(angle) * distance * radius).toFixed(1)} ${(y + Math.sin(angle) * distance * radius).toFixed(1)}`;
    return `M${at(1.45)}L${at(2.05)}`;
  });
  return (
    <>
      <defs>
        <radialGradient id={`${id}sun`}>
          <stop stopColor={COLORS.sunInner} />
          <stop offset="1" stopColor={COLORS.sunOuter} />
        </radialGradient>
      </defs>
      <path d={rays.join("")} stroke={COLORS.sunRays} strokeWidth="2.1" strokeLinecap="round" opacity="0.55" />
      <circle cx={x} cy={y} r={radius} fill={`url(#${id}sun)`} />
    </>
  );
}

function Precipitation({ code }: { readonly code: WeatherCode }) {
  if (code === "rain") {
    const streaks = [0, 8, 16, 24].map((x) => `M${20 + x} 49L${18 + x} 56`).join("");
    return <path d={streaks} stroke={COLORS.rain} strokeWidth="2.2" strokeLinecap="round" />;
  }
  if (code === "snow") return [22, 32, 42].map((x) => <circle key={x} cx={x} cy="52" r="2.4" fill={COLORS.snow} />);
  if (code === "thunder")
    return <path d="M34 44l-7 9h5l-2.500 8 8.500-10.500h-5.500l3.500-6.500z" fill={COLORS.bolt} />;
  if (code !== "fog") return null;
  return (
    <path d={FOG_BARS.join("")} stroke={COLORS.cloudBottom} strokeWidth="3.4" strokeLinecap="round" opacity="0.72" />
  );
}

export interface WeatherGlyphProps {
  readonly code: WeatherCode;
  readonly night: boolean;
  readonly size?: number;
}

/** The weather as a small picture. */
export function WeatherGlyph({ code, night, size = 56 }: WeatherGlyphProps) {
  const id = useId().replace(/[^\w-]/g, "");
  const clouds = CLOUDS[code];
  const hasBody = code === "clear" || code === "partly-cloudy" || code === "fog";
  const place = code === "partly-cloudy" ? { x: 24, y: 24, radius: 9.5 } : { x: 32, y: 30, radius: 12 };
  const Body = night ? Moon : Sun;
  const glow = night ? COLORS.moonGlow : COLORS.sunGlow;
  return (
    <svg className="wc-glyph" width={size} height={size} viewBox="0 0 64 64" aria-hidden="true">
      <defs>
        <radialGradient id={`${id}glow`}>
          <stop offset="0.3" stopColor={glow} stopOpacity="0.4" />
          <stop offset="1" stopColor={glow} stopOpacity="0" />
        </radialGradient>
        <linearGradient id={`${id}cloud`} x2="0" y2="1">
          <stop stopColor={COLORS.cloudTop} />
          <stop offset="1" stopColor={COLORS.cloudBottom} />
        </linearGradient>
      </defs>
      {hasBody && (
        <>
          <circle cx={place.x} cy={place.y} r={2.6 * place.radius} fill={`url(#${id}glow)`} />
          <Body {...place} id={id} />
        </>
      )}
      {clouds.map(([x, y, scale, opacity]) => (
        <g key={`${x}`} transform={`translate(${x} ${y}) scale(${scale})`} opacity={opacity}>
          <path
            d="M20 50a10 10 0 0 1-1-19.900 13 13 0 0 1 25-2.600A11.300 11.300 0 0 1 46 50z"
            fill={`url(#${id}cloud)`}
            stroke={COLORS.cloudEdge}
            strokeWidth="0.7"
            strokeOpacity="0.45"
          />
          <path
            d="M22.500 29.500a10 10 0 0 1 8-8"
            fill="none"
            stroke={COLORS.cloudTop}
            strokeWidth="1.6"
            strokeLinecap="round"
            opacity="0.8"
          />
        </g>
      ))}
      <Precipitation code={code} />
    </svg>
  );
}
