import "./brand.css";

/** The name beside the mark; its second half is light. */
export function Wordmark() {
  return (
    <strong className="wordmark">
      Or<span>vane</span>
    </strong>
  );
}
