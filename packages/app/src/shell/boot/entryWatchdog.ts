/**
 * Watches the start of the application from inside the document. If the application doesn't come up, the user gets a
 * card with a way out in place of an empty window. It must not depend on anything that could fail to load.
 */

export const ENTRY_TIMEOUT_MS = 10_000;

export interface EntryBoot {
  /** The application stands: called when its root view has mounted for the first time. */
  markReady(): void;
  /** The application failed before it could mount. */
  showFailure(): void;
}

declare global {
  /** Missing where the page was opened without its document, as in tests. */
  var __ORVANE_ENTRY_BOOT__: EntryBoot | undefined;
}

const TEXTS = {
  en: {
    status: "Startup incomplete",
    heading: "Ostrel could not start",
    body: "The application resources did not load. Your conversations have not been deleted. Reload to try again.",
    reload: "Reload Ostrel",
  },
  zh: {
    status: "启动未完成",
    heading: "Ostrel 暂时无法启动",
    body: "入口资源没有正常载入。原有会话数据不会被删除，可以重新加载后继续。",
    reload: "重新加载 Ostrel",
  },
} as const;

const RELOAD_ICON =
  '<svg width="16" height="16" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true"><path d="M3 12a9 9 0 0 1 15-6.7L21 8"/><path d="M21 3v5h-5"/><path d="M21 12a9 9 0 0 1-15 6.7L3 16"/><path d="M3 21v-5h5"/></svg>';

export function installEntryWatchdog(): EntryBoot {
  let settled = false;
  let isReady = false;

  const settle = () => {
    settled = true;
    clearTimeout(timer);
    removeEventListener("error", onError, true);
    removeEventListener("unhandledrejection", showFailure);
  };
  const removeCover = () => document.getElementById("ostrel-startup-cover")?.remove();

  function showFailure(): void {
    if (settled) return;
    settle();
    if (document.getElementById("root")) showCard();
    else document.addEventListener("DOMContentLoaded", showCard, { once: true });
  }

  /**
   * Elements that can't be loaded are reported in the capture phase only. Of these only the application's script
   * matters.
   */
  function onError(event: ErrorEvent): void {
    const entryFailed = event.target instanceof HTMLScriptElement && event.target.type === "module";
    if (entryFailed || event.error) showFailure();
  }

  function showCard(): void {
    const root = document.getElementById("root");
    if (!root || isReady) return;
    removeCover();
    root.replaceChildren(createFailureCard());
  }

  const timer = setTimeout(showFailure, ENTRY_TIMEOUT_MS);
  addEventListener("error", onError, true);
  addEventListener("unhandledrejection", showFailure);
  return Object.freeze({
    markReady() {
      isReady = true; // also after a failure whose card still waits for the document
      settle();
      removeCover();
    },
    showFailure,
  });
}

function createFailureCard(): HTMLElement {
  const text = TEXTS[document.documentElement.lang === "en" ? "en" : "zh"];
  // The window can be dragged by the stage around the card.
  const stage = document.createElement("div");
  stage.className = "ostrel-entry-stage";
  stage.innerHTML = `<section class="ostrel-entry-failure" data-testid="ostrel-entry-failure" role="alert">
    <p class="brand"><span aria-hidden="true"><i>O</i><i>V</i></span>Orvane Ostrel</p>
    <p class="status">${text.status}</p>
    <h1>${text.heading}</h1>
    <p class="body">${text.body}</p>
    <button type="button" id="ostrel-entry-reload">${RELOAD_ICON}${text.reload}</button>
  </section>`;
  stage.querySelector("button")?.addEventListener("click", () => location.reload());
  return stage;
}
