import type { ReactNode } from "react";
import "./pages.css";

export interface PageHeadProps {
  readonly title: string;
  readonly hint: string;
  readonly className?: string;
  readonly children?: ReactNode;
}

export function PageHead({ title, hint, className, children }: PageHeadProps) {
  return (
    <header className={["home-page-head", className].filter(Boolean).join(" ")}>
      <h2>{title}</h2>
      <span className="muted grow">{hint}</span>
      {children}
    </header>
  );
}
