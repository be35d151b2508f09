export interface PageAttention {
  readonly isVisible: () => boolean;
  /** Hears when the user comes to the window or leaves it. */
  readonly onChange: (listener: () => void) => () => void;
}

export const pageAttention: PageAttention = {
  isVisible: () => !document.hidden,
  onChange(listener) {
    window.addEventListener("focus", listener);
    document.addEventListener("visibilitychange", listener);
    return () => {
      window.removeEventListener("focus", listener);
      document.removeEventListener("visibilitychange", listener);
    };
  },
};
