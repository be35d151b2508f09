import "./find.css";

export interface RowOriginProps {
  readonly project: string;
  readonly directory?: string;
  readonly time: string;
}

/** Where a found conversation belongs, and when it was used. A long project name is cut before the title is. */
export function RowOrigin({ project, directory, time }: RowOriginProps) {
  return (
    <span className="row-origin" title={directory ?? project}>
      <span className="cut">{project}</span>
      <span className="num">· {time}</span>
    </span>
  );
}
