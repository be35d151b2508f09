import "react";

declare module "react" {
  interface CSSProperties {
    /** A style may set variables that its style sheet reads. */
    [variable: `--${string}`]: string | number | undefined;
  }

  namespace JSX {
    interface IntrinsicElements {
      selectedcontent: object;
    }
  }
}
