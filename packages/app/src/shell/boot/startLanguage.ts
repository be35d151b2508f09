/**
 * The document is written in Chinese, and the application sets the user's language only once it has loaded. This runs
 * right after the start-up cover, so that the cover, and the card of a start that fails, speak that language already.
 */
export function applyStartLanguage(): void {
  if (localStorage.getItem("ostrel.locale") !== "en") return;
  document.documentElement.lang = "en";
  const cover = document.getElementById("ostrel-startup-cover");
  cover?.setAttribute("aria-label", "Starting Orvane");
  cover?.querySelector("p")?.replaceChildren("Connecting to the Engine and checking sign-in status…");
}
