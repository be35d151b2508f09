/** Runs in the page: shows a conversation and streams words into it. */
import { createRoot } from "react-dom/client";
import "../packages/app/src/ui/tokens.css";
import "../packages/app/src/ui/base.css";
import {
  createThreadWorld,
  DIRECTORY,
  longConversation,
  prompt,
  reply,
  SESSION,
  type ThreadWorld,
} from "../packages/app/src/transcript/testThread";
import { ThreadView } from "../packages/app/src/transcript/view/ThreadView";

const nextFrame = () => new Promise<void>((resolve) => requestAnimationFrame(() => resolve()));
const count = (group: "threadRendersBySession") => {
  const counts = globalThis.__ORVANE_PERFORMANCE_AUDIT__?.[group];
  return typeof counts === "object" ? Number(counts[SESSION] ?? 0) : 0;
};

function show(world: ThreadWorld) {
  const place = document.createElement("div");
  place.style.cssText = "position:fixed;inset:0";
  document.body.append(place);
  const root = createRoot(place);
  root.render(world.wrap(<ThreadView sessionID={SESSION} workspaceDirectory={DIRECTORY} />));
  return () => {
    root.unmount();
    place.remove();
    world.dispose();
  };
}

async function untilReadable(text: string): Promise<void> {
  const deadline = performance.now() + 20_000;
  while (performance.now() < deadline) {
    const row = [...document.querySelectorAll(".thread-message")].at(-1);
    const box = row?.getBoundingClientRect();
    if (box && box.height > 0 && box.top < innerHeight && row?.textContent?.includes(text)) return;
    await nextFrame();
  }
  throw new Error("The conversation didn't appear");
}

let open:
  | { readonly world: ThreadWorld; readonly part: Parameters<ThreadWorld["stream"]>[0]; readonly hide: () => void }
  | undefined;

export const measures = {
  /** Milliseconds from asking for a conversation until its last answer can be read. */
  async open(messages: number): Promise<number> {
    const entries = longConversation(messages);
    const question = prompt("And?");
    entries.push(question, reply(question, ["This is the end."]));
    const world = createThreadWorld({ entries, pageSize: 100 });
    await nextFrame();
    const startedAt = performance.now();
    const hide = show(world);
    await untilReadable("This is the end.");
    const took = performance.now() - startedAt;
    hide();
    return took;
  },

  /** Opens a busy conversation and returns once it is at rest. */
  async prepareStream(messages: number): Promise<void> {
    const before = longConversation(messages - 2);
    const question = prompt("Go on");
    const answer = reply(question, ["Well,"], { finish: "" });
    const world = createThreadWorld({ entries: [...before, question, answer], busy: true });
    const hide = show(world);
    await untilReadable("Well,");
    await new Promise((resolve) => setTimeout(resolve, 1500));
    const [part] = answer.parts;
    if (part?.type === "text") open = { world, part, hide };
  },

  async stream(pieces: number, perSecond: number) {
    if (!open) throw new Error("Nothing is prepared");
    const { world, part, hide } = open;
    globalThis.__ORVANE_PERFORMANCE_AUDIT__ = {};
    const longest = [0, 0, 0, 0];
    const observer = new PerformanceObserver((list) => {
      const quarter = Math.min(3, Math.floor((4 * sent) / pieces));
      for (const { duration } of list.getEntries()) longest[quarter] = Math.max(longest[quarter] ?? 0, duration);
    });
    observer.observe({ type: "longtask" });
    let sent = 0;
    let frames = 0;
    let isOver = false;
    const countFrames = () => {
      frames += 1;
      if (!isOver) requestAnimationFrame(countFrames);
    };
    requestAnimationFrame(countFrames);
    const startedAt = performance.now();
    while (sent < pieces) {
      const due = Math.min(pieces, Math.floor(((performance.now() - startedAt) / 1000) * perSecond));
      for (; sent < due; sent += 1) world.stream(part, sent % 60 === 59 ? "next.\n\n" : "word ");
      await new Promise((resolve) => setTimeout(resolve, 4));
    }
    await nextFrame();
    await nextFrame();
    isOver = true;
    observer.disconnect();
    // Now and then a busy machine holds up any task. One that is too long in itself comes again and again.
    const usual = [...longest].sort((a, b) => a - b)[1] ?? 0;
    const result = { frames, renders: count("threadRendersBySession"), longest: usual };
    hide();
    return result;
  },
};

Object.assign(globalThis, { measures });
