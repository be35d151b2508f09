import type { ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { onTestFinished } from "vitest";
import "../src/ui/tokens.css";
import "../src/ui/base.css";
import { CloudServicesProvider } from "../src/cloud/model/services";
import { setLocale } from "../src/i18n/translate";
import { sendQueue } from "../src/state/sendQueue";
import { onPageEvent, PAGE_EVENTS, type PageEventName } from "../src/util/pageEvents";
import type { testCloud } from "./cloudService";
import { createThreadWorld, DIRECTORY, SESSION, type ThreadWorldOptions } from "./thread";

/** Shows a view in a loaded workspace with the given cloud, until the test ends. */
export async function showWithCloud(
  cloud: ReturnType<typeof testCloud>,
  view: ReactNode,
  options: ThreadWorldOptions = { entries: [] },
) {
  setLocale("en");
  const world = createThreadWorld(options);
  const place = document.body.appendChild(document.createElement("div"));
  place.style.height = "100%";
  const root = createRoot(place);
  const events: { name: PageEventName; detail: unknown }[] = [];
  const stops = PAGE_EVENTS.map((name) => onPageEvent(name, (detail) => events.push({ name, detail })));
  onTestFinished(() => {
    for (const stop of stops) stop();
    root.unmount();
    place.remove();
    world.dispose();
    sendQueue.reset();
    localStorage.clear();
  });
  await world.runtime.actions.hydrateInstance(DIRECTORY);
  await world.runtime.actions.hydrateSession(DIRECTORY, SESSION);
  const show = (next: ReactNode) =>
    root.render(world.wrap(<CloudServicesProvider value={cloud.services}>{next}</CloudServicesProvider>));
  show(view);
  return {
    ...world,
    show,
    /** The details of the page events of that name so far. */
    sent: (name: PageEventName) => events.filter((event) => event.name === name).map(({ detail }) => detail),
  };
}
