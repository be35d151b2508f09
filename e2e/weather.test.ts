import { afterEach, expect, test } from "vitest";
import { type Application, newUser } from "./application";

const user = newUser();
let app: Application | undefined;

afterEach(async () => {
  await app?.stop();
  user.remove();
});

/** Snow. */
const FORECAST = {
  current: { temperature_2m: -3, weather_code: 73 },
  daily: { sunrise: ["2026-01-05T00:00"], sunset: ["2026-01-05T23:59"] },
  timezone: "UTC",
};

// Only the built page shows whether its policy lets the worker start and get its pictures.
test("the weather is drawn behind the home view for those who turn it on", async () => {
  app = await user.start();
  const page = await app.window();
  await page.getByTestId("home-clock").waitFor();
  await page.setViewportSize({ width: 900, height: 600 });
  // One frame is enough here, and without a GPU each takes long.
  await page.emulateMedia({ reducedMotion: "reduce" });
  await page.route(/^https:/, (route) => route.fulfill({ json: FORECAST }));
  // Runs before the next page's first script: while it is left, this page still stores that its own look-up failed.
  await page.addInitScript(() => {
    // Where the tests run there is hardly ever a GPU, and then the worker wouldn't start.
    Object.defineProperty(WebGL2RenderingContext.prototype, "getParameter", { value: () => "GPU" });
    if (sessionStorage.getItem("furnished")) return;
    sessionStorage.setItem("furnished", "yes");
    for (const key of Object.keys(localStorage)) if (key.startsWith("ostrel.weather")) localStorage.removeItem(key);
    localStorage.setItem("ostrel.weather.prefs.v1", JSON.stringify({ cityOverride: "哈尔滨" }));
  });
  await page.reload();
  await page.getByTestId("home-clock").getByText("-3°").waitFor();
  const scene = page.getByTestId("weather-scene");
  expect(await scene.locator("*").count()).toBe(0);

  await page.getByTestId("account-menu").click();
  await page.getByTestId("account-settings").click();
  await page.getByRole("dialog").getByText("外观", { exact: true }).click();
  await page.getByRole("switch", { name: "天气效果" }).click();
  await page.keyboard.press("Escape");
  await page.locator('.weather-scene[data-code="snow"][data-renderer="ready"]').waitFor();
  await page.locator(".wc-time[data-home-foreground-tone]").waitFor();
});
