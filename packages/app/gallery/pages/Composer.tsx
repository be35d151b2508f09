import { type ReactNode, useEffect, useState } from "react";
import { Composer } from "../../src/composer/Composer";
import type { ComposerProps } from "../../src/composer/composerProps";
import { ModelCapacityPerimeter } from "../../src/composer/controls/CapacityPerimeter";
import { EffortSlider } from "../../src/composer/controls/EffortSlider";
import { TrustModeConfirmDialog } from "../../src/composer/controls/TrustModeConfirmDialog";
import { WorkspaceSendErrorNotice } from "../../src/composer/controls/WorkspaceSendErrorNotice";
import { setDraftAttachments, writeComposerDraft } from "../../src/composer/drafts/composerDraft";
import { writeComposerPrefs } from "../../src/composer/rules/preferences";
import { updateSettings } from "../../src/state/settings";
import { Button } from "../../src/ui/Button";
import { createThreadWorld, DIRECTORY, prompt, reply, SESSION, type ThreadWorld } from "../../test/thread";
import { useSay } from "../useSay";

export const title = "Composer";

const PIXEL =
  "data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' width='120' height='80'%3E%3Crect width='120' height='80' fill='%2388aadd'/%3E%3Ccircle cx='40' cy='40' r='20' fill='%23ffe08a'/%3E%3C/svg%3E";

const MODEL = {
  id: "lyra-2",
  name: "Lyra 2",
  consumptionTier: "medium",
  variants: { low: {}, medium: {}, high: {}, "extra-long": {} },
  capabilities: { input: { text: true }, output: { text: true }, toolcall: true },
  limit: { context: 200_000, output: 32_000 },
};
const PROVIDERS = {
  connected: ["orvane"],
  default: { orvane: "lyra-2" },
  all: [{ id: "orvane", name: "Orvane", models: { "lyra-2": MODEL, "lyra-2-mini": { ...MODEL, id: "lyra-2-mini" } } }],
};

const IDLE = "ses_idle";
const FILES = "ses_files";

function createWorld(): ThreadWorld {
  updateSettings(undefined, { composerPermissionLevel: "auto" });
  const question = prompt("Readings drift whenever samples are missing.");
  const tokens = { input: 70_000, output: 9_000, reasoning: 3_000, cache: { read: 0, write: 0 } };
  const answer = reply(question, ["The gain follows the time between two readings now."], {
    providerID: "orvane",
    modelID: "lyra-2",
    tokens,
  });
  const level = { active: true, optIn: true, trust: false, trustOptIn: false };
  writeComposerDraft(DIRECTORY, FILES, "Compare [the notes](./docs/notes.md) with @src/gauge.ts and the picture");
  setDraftAttachments(DIRECTORY, FILES, [
    { id: "1", name: "gauge.png", mime: "image/png", url: PIXEL, previewUrl: PIXEL, size: 900 },
    { id: "2", name: "Tide table 2026.pdf", mime: "application/pdf", url: "file:///t.pdf", path: "/t.pdf", size: 9 },
    { id: "3", name: "samples", mime: "application/x-directory", url: "file:///s", path: "/s", kind: "directory" },
  ]);
  writeComposerPrefs(FILES, { model: "orvane/lyra-2", variant: "high", executionIntent: "spec" });
  return createThreadWorld({
    entries: [question, answer],
    sessions: { [IDLE]: [], [FILES]: [] },
    answers: [
      { get: "/provider", reply: PROVIDERS },
      { get: "/session/*/auto-mode", reply: level },
      { post: "/session/*/auto-mode", reply: level },
      { get: "/global/health", reply: { healthy: true, version: "9.0.0" } },
      {
        get: "/session/*/ultra",
        reply: ({ path }: { path: string }) => ({ sessionID: path.split("/")[2], enabled: false }),
      },
      { get: "/find/file", reply: ["src/gauge.ts", "src/gain.ts"] },
    ],
  });
}

function Case({ title: heading, width, children }: { title: string; width?: number; children: ReactNode }) {
  return (
    <section style={{ width, marginBottom: 20 }}>
      <h2 style={{ fontSize: "var(--fs-12)", color: "var(--muted)", padding: "0 32px 4px" }}>{heading}</h2>
      {children}
    </section>
  );
}

function Shown({ world, ...props }: ComposerProps & { world: ThreadWorld }) {
  const { runtime } = world;
  useEffect(() => {
    if (props.sessionID) void runtime.actions.hydrateSession(DIRECTORY, props.sessionID);
  }, [runtime, props.sessionID]);
  return world.wrap(<Composer {...props} />);
}

function Effort() {
  const [value, setValue] = useState("medium");
  const options = ["low", "medium", "high", "xhigh"].map((label) => ({ label, value: label }));
  const index = options.findIndex((option) => option.value === value);
  return <EffortSlider options={options} selectedIndex={index} value={value} onSelect={setValue} />;
}

export default function ComposerPage() {
  const say = useSay();
  const [world] = useState(createWorld);
  const [isAsking, setAsking] = useState(false);
  const nothing = () => {};
  return (
    <div style={{ maxWidth: 940, padding: "20px 0" }}>
      <Case title={say("Working", "工作中")}>
        <Shown world={world} sessionID={SESSION} busy />
      </Case>
      <Case title={say("With attachments, a link and a spec", "附件、链接和规格")}>
        <Shown world={world} sessionID={FILES} />
      </Case>
      <Case title={say("Narrow", "窄")} width={380}>
        <Shown world={world} sessionID={IDLE} />
      </Case>
      <Case title={say("A new conversation", "新会话")}>
        <Shown world={world} sessionID="" variant="hero" />
      </Case>
      <Case title={say("Nothing was sent", "没有发送")}>
        <div style={{ margin: "0 32px" }}>
          <WorkspaceSendErrorNotice
            failure={{ code: "workspace_missing", directory: "/work/tidewatch" }}
            pending={false}
            onRetry={nothing}
            onSelectFolder={nothing}
          />
        </div>
      </Case>
      <Case title={say("Effort and context", "强度和上下文")}>
        <div style={{ display: "flex", gap: 16, margin: "0 32px", alignItems: "center" }}>
          <div style={{ width: 280 }}>
            <Effort />
          </div>
          {[4, 41, 85, 100].map((used) => (
            <span key={used} className="tool pill-model">
              <ModelCapacityPerimeter used={used} />
              {used}%
            </span>
          ))}
          <Button data-testid="ask-trust" onClick={() => setAsking(true)}>
            {say("Trust mode…", "信任模式…")}
          </Button>
        </div>
      </Case>
      {isAsking && <TrustModeConfirmDialog onCancel={() => setAsking(false)} onConfirm={nothing} />}
    </div>
  );
}
