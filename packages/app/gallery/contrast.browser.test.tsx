import axe from "axe-core";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test } from "vitest";
import { page as browserPage } from "vitest/browser";
import "../src/ui/tokens.css";
import "../src/ui/base.css";
import { contrastRatio, relativeLuminance } from "../src/util/colour";
import { THEMES } from "../src/util/themes";
import { PAGES } from "./pages";

const THEME_NAMES = THEMES.map(({ name }) => name);

let host: HTMLElement;
let root: Root;

beforeEach(async () => {
  await browserPage.viewport(1440, 900);
  host = document.createElement("main");
  document.body.append(host);
  root = createRoot(host);
});

afterEach(() => {
  root.unmount();
  host.remove();
  delete document.documentElement.dataset["theme"];
});

const ACCEPTED: readonly (readonly [rule: string, selector: string])[] = [
  // A tab may hold its close button, which also has a key of its own.
  ["nested-interactive", '[role="tab"]'],
  // These say in full what they show in short: the whole path, what the folder's name leads to, what "+3 −2" counts.
  ["label-content-name-mismatch", '[data-testid="project-tab"], .files-root, [data-testid="composer-working-changes"]'],
  // A spec's card is named after what it opens; its phase and counts stand beside that.
  ["label-content-name-mismatch", '[data-testid="spec-card"]'],
  // Chinese commas stand between the parts of its name.
  ["label-content-name-mismatch", ".output-row"],
  // The name of a conversation's row has its folder and state, but not its time.
  ["label-content-name-mismatch", '[data-testid="session-item"]'],
  // The letter in the account's picture belongs to no name.
  ["label-content-name-mismatch", '[data-testid="account-menu"]'],
  // These two are named after what they do, not after their text.
  ["label-content-name-mismatch", ".hub, .galaxy-cluster-name"],
  // Once the weather is drawn these take their colour from the picture, which axe doesn't see.
  ["color-contrast", ".gallery-weather > .samples > *"],
];

/** What axe finds serious: low contrast of texts, missing names, wrong roles. */
async function seriousFindings(isFirstTheme: boolean): Promise<string[]> {
  const { violations } = await axe.run(host, {
    resultTypes: ["violations"],
    // Writing a selector for each element takes most of the time.
    selectors: false,
    elementRef: true,
    preload: false,
    // Another theme changes colours and nothing else.
    ...(!isFirstTheme && { runOnly: ["color-contrast", "link-in-text-block"] }),
  });
  return violations
    .filter(({ impact }) => impact === "serious" || impact === "critical")
    .flatMap(({ id, nodes }) =>
      nodes
        .filter(({ element }) => !ACCEPTED.some(([rule, selector]) => rule === id && element?.matches(selector)))
        .map(({ html, failureSummary }) => `${id}: ${html.slice(0, 160)} ${failureSummary ?? ""}`),
    );
}

const QUIET_FRAMES = 15;

/** Waits until no more elements come: some views appear only with their data or code. */
async function untilComplete(): Promise<void> {
  let most = 0;
  for (let quiet = 0; quiet < QUIET_FRAMES; quiet += 1) {
    await new Promise(requestAnimationFrame);
    const count = host.querySelectorAll("*").length;
    if (count > most) quiet = 0;
    most = Math.max(most, count);
  }
}

test.each([...PAGES.keys()])("%s can be read in every theme", async (name) => {
  const { default: View } = (await PAGES.get(name)?.()) ?? {};
  if (!View) throw new Error(`no page ${name}`);
  root.render(<View />);
  await expect.poll(() => host.childElementCount).toBeGreaterThan(0);
  await untilComplete();
  await document.fonts.ready;
  for (const theme of THEME_NAMES) {
    document.documentElement.dataset["theme"] = theme;
    // Colours reach their new values after their transitions.
    await Promise.allSettled(
      document.getAnimations().map((one) => (one instanceof CSSTransition ? one.finished : undefined)),
    );
    expect(await seriousFindings(theme === THEME_NAMES[0]), `${name} in ${theme}`).toEqual([]);
  }
});

test("every theme has colours of its own, which it keeps as a preview in a page of another", () => {
  for (const theme of THEME_NAMES) {
    host.dataset["theme"] = theme;
    const grounds = ["white", "mono"].map((page) => {
      document.documentElement.dataset["theme"] = page;
      return getComputedStyle(host).getPropertyValue("--bg");
    });
    expect(grounds[0], theme).toBe(grounds[1]);
  }
});

test("outlines of controls stand out from every ground", () => {
  const luminance = (name: string): number => {
    host.style.color = `var(--${name})`;
    const [red = 0, green = 0, blue = 0] =
      getComputedStyle(host)
        .color.match(/[\d.]+/g)
        ?.map(Number) ?? [];
    return relativeLuminance(red / 255, green / 255, blue / 255);
  };
  for (const theme of THEME_NAMES) {
    document.documentElement.dataset["theme"] = theme;
    for (const outline of ["border", "accent", "danger", "running", "star"]) {
      for (const ground of ["surface", "raised"]) {
        const ratio = contrastRatio(luminance(outline), luminance(ground));
        expect(ratio, `${outline} on ${ground} in ${theme}`).toBeGreaterThanOrEqual(3);
      }
    }
  }
});
