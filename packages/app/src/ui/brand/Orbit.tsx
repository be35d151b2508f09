import "./brand.css";

/** One hairline ring, open on the right, for the few screens that are almost empty. It never moves. */
export function Orbit() {
  return (
    <svg className="orbit" viewBox="0 0 100 100" aria-hidden="true">
      <ellipse cx="50" cy="50" rx="46" ry="24" pathLength="360" transform="rotate(-25 50 50)" />
    </svg>
  );
}
