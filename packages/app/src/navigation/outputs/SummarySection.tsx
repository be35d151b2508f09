import { type ReactNode, useEffect, useRef, useState } from "react";
import { Disclosure } from "../../ui/Disclosure";
import { pageStorage } from "../../util/storage";

type SectionName =
  | "artifacts"
  | "workflow"
  | "processes"
  | "repository"
  | "subagents"
  | "background"
  | "browser"
  | "sources";

const storageKey = (name: SectionName) => `thread-summary-panel-section-expanded-${name}`;

export interface SummarySectionProps {
  readonly name: SectionName;
  readonly title: string;
  readonly count?: number | undefined;
  readonly action?: ReactNode;
  /** Changes with what is running: the section then opens by itself. */
  readonly running?: string | undefined;
  readonly children: ReactNode;
}

/** A part of the summary that remembers whether it is open. */
export function SummarySection({ name, title, count, action, running = "", children }: SummarySectionProps) {
  const [isOpen, setOpen] = useState(() => {
    const stored = pageStorage.read(storageKey(name));
    return stored ? stored !== "false" : name !== "background";
  });
  const seen = useRef("");
  const toggle = (next: boolean) => {
    setOpen(next);
    pageStorage.write(storageKey(name), String(next));
  };
  useEffect(() => {
    if (seen.current === running) return;
    seen.current = running;
    if (running === "") return;
    setOpen(true);
    pageStorage.write(storageKey(name), "true");
  }, [name, running]);
  return (
    <section className="output-section" data-section={name} aria-label={title}>
      <Disclosure
        open={isOpen}
        onToggle={toggle}
        summary={
          <span className="grow">
            {title}
            {count !== undefined && <span className="num muted"> {count}</span>}
          </span>
        }
      >
        {children}
      </Disclosure>
      {action}
    </section>
  );
}
