/*
 * Renders a gallery page of knowledge and spec components against invented data. The constants
 * feed one runtime built at module level: its prepared answers are keyed by request path,
 * workspaceFiles supplies the change folder, and fill writes sessions and statuses straight into
 * the store. TestWindow receives that runtime and wraps the whole page, while the credential
 * forms, chat cards and outcomes get their state through props. Session ses_0 and the CHANGE path
 * tie the store, the files and the panel request together.
 */
import { useState } from "react";
import { BriefView } from "../../src/knowledge/brief/BriefView";
import { CredentialForm } from "../../src/knowledge/credentials/CredentialForm";
import { createKnowledgeCredentialController } from "../../src/knowledge/credentials/credentialController";
import { type KnowledgeCredentialState, UNREAD_CREDENTIAL } from "../../src/knowledge/credentials/credentialState";
import { KnowledgeTurnOutcome } from "../../src/knowledge/link/KnowledgeTurnOutcome";
import { Marketplace } from "../../src/knowledge/market/Marketplace";
import { SpecChatCard } from "../../src/knowledge/spec/SpecChatCard";
import { SpecPanelContainer } from "../../src/knowledge/spec/SpecPanelContainer";
import { Button } from "../../src/ui/Button";
import { TestWindow } from "../../test/TestWindow";
import { workspaceFiles } from "../../test/workspaceFiles";
import { pageRuntime } from "../pageRuntime";
import { useSay } from "../useSay";

export const title = "Knowledge, specs, project brief";

const DIRECTORY = "/work/tidewatch";
const CHANGE = "specs/changes/smooth-readings";
const DAY_MS = 86_400_000;
/**
 * Expands to prj_ followed by 36 ones. knowledge.md and RECEIPT both take it from here, so the
 * publish target in the file and the project in the outcomes agree.
 */
const PROJECT = `prj_${"1".repeat(36)}`;
/**
 * The .invalid top-level domain is reserved, so this host never resolves and a stray request
 * cannot reach a real server.
 */
const ENDPOINT = "https://nexil.invalid";

/**
 * Keys start with CHANGE, which REQUEST also passes as changePath, so the folder is renamed in
 * that constant and not in single keys. The tasks.md array becomes six lines, from "- [x] Step 1"
 * to "- [ ] Step 6", three ticked and three open. The first SpecChatCard repeats 3 of 6 as
 * literals, so edit both together.
 */
const FILES = {
  [`${CHANGE}/proposal.md`]: `# Smooth readings
## Why
Readings drift whenever samples are missing.
## What Changes
- The gain follows the time between two readings
- The window of twelve samples goes`,
  [`${CHANGE}/tasks.md`]: ["x", "x", "x", " ", " ", " "].map((mark, at) => `- [${mark}] Step ${at + 1}`).join("\n"),
  [`${CHANGE}/knowledge.md`]: `# Knowledge\nPublish target: ${PROJECT}`,
  [`${CHANGE}/deltas/gauge/spec.md`]: `## ADDED Requirements
### Requirement: Gain by time
The filter SHALL weigh a reading by the time since the last one.
#### Scenario: Ten silent minutes
#### Scenario: A burst
## MODIFIED Requirements
### Requirement: First reading
It is taken as it is.
## REMOVED Requirements
### Requirement: Fixed window`,
};

/**
 * The category serves as id and key too, so two entries of one category would share an identity.
 */
const remembered = (category: string, confidence: number, content: string) => ({
  id: category,
  key: category,
  category,
  confidence,
  content,
  files: [],
  source: { sessionID: "ses_0", timestamp: 0 },
});

const runtime = pageRuntime({
  answers: {
    "/project/memory": {
      version: 1,
      updated: 0,
      entries: [
        remembered("convention", 0.9, "Levels are centimetres above chart datum."),
        remembered("solution", 0.55, "The harbour gauge repeats a sample after each restart."),
      ],
    },
    "/skill": [{ name: "tides", description: "Reads tide tables", location: "/home/lin/.config/orvane/skill/tides" }],
    "/marketplace": [],
    "/mcp": { charts: { status: "connected" }, survey: { status: "failed" } },
    "/agent": [{ name: "explore", mode: "subagent", cost: "cheap", category: "exploration", triggers: ["find"] }],
  },
  api: workspaceFiles(FILES),
  // Fills the instance of DIRECTORY, the same path that TestWindow, BriefView and the spec panel
  // are given.
  fill: (store) => {
    const instance = store.ensureInstance(DIRECTORY);
    // The index drives the figures. Ages grow by its square, so the sessions were last updated 0,
    // 1, 4 and 9 days ago; changed files fall 3, 2, 1, 0 and additions 120, 80, 40, 0, ending on a
    // session without changes. The empty third title covers a session that has no name.
    instance.sessions = ["Smooth gauge readings", "Import the survey", "", "Draft the notes"].map((name, at) => ({
      id: `ses_${at}`,
      projectID: "tidewatch",
      slug: `talk-${at}`,
      version: "1",
      directory: DIRECTORY,
      title: name,
      time: { created: 0, updated: Date.now() - at * at * DAY_MS },
      summary: { files: 3 - at, additions: 40 * (3 - at), deletions: 3 - at },
    }));
    // ses_0 is also the session given to the spec panel and REQUEST, so the panel belongs to a
    // busy session.
    instance.statuses["ses_0"] = { type: "busy" };
    instance.fileStatus = [
      { path: "src/river/gauge.ts", status: "modified", added: 3, removed: 2 },
      { path: "src/smooth.ts", status: "added", added: 11, removed: 0 },
    ];
  },
});

/**
 * Each entry holds just the fields that differ from UNREAD_CREDENTIAL. The phase doubles as the
 * React key, so no two entries may share one.
 */
const CREDENTIALS: readonly Partial<KnowledgeCredentialState>[] = [
  {
    phase: "ready",
    snapshot: {
      target: null,
      credential: { source: "store", state: "configured", stored: true, environmentPresent: false },
    },
    localImportAvailable: true,
    deleteConfirmation: true,
  },
  { phase: "loading", operation: "authorize", authorizationRequired: true },
  { phase: "error", notice: { kind: "error", code: "timeout", uncertain: true } },
];
/**
 * One controller serves all three forms, and living outside the component it keeps its identity
 * across renders.
 */
const credentialActions = createKnowledgeCredentialController({});
const REQUEST = { directory: DIRECTORY, sessionID: "ses_0", changePath: CHANGE, id: 1 };
/**
 * Lacks a status, which is added at each use to get a verified and a pending outcome from the same
 * receipt.
 */
const RECEIPT = { projectId: PROJECT, endpoint: ENDPOINT, actorId: "lin", paths: ["gauge.md"] };
const nothing = () => {};

export default function Knowledge() {
  const say = useSay();
  const [isMarketOpen, setMarketOpen] = useState(false);
  // The spreads for CredentialForm run from general to specific: ENDPOINT overrides the unread
  // default, and an entry's own fields win over both.
  return (
    <TestWindow runtime={runtime} directory={DIRECTORY}>
      <div style={{ background: "var(--surface)" }}>
        <BriefView directory={DIRECTORY} onSelectSession={nothing} onNewSession={nothing} />
        <div style={{ display: "grid", gridTemplateColumns: "380px 1fr 1fr", gap: 32, padding: 32 }}>
          <div>
            <SpecPanelContainer directory={DIRECTORY} sessionID="ses_0" active request={REQUEST} />
          </div>
          <div style={{ display: "grid", gap: 24, alignContent: "start" }}>
            {CREDENTIALS.map((state) => (
              <CredentialForm
                key={state.phase}
                state={{ ...UNREAD_CREDENTIAL, endpoint: ENDPOINT, ...state }}
                actions={credentialActions}
              />
            ))}
          </div>
          <div style={{ display: "grid", gap: 12, alignContent: "start" }}>
            <SpecChatCard
              slug="smooth-readings"
              phase="apply"
              tasks={{ done: 3, total: 6 }}
              failed={false}
              onOpen={nothing}
            />
            <SpecChatCard slug="import-survey" errors={2} failed onOpen={nothing} />
            <KnowledgeTurnOutcome result={{ ...RECEIPT, status: "verified" }} />
            <KnowledgeTurnOutcome result={{ ...RECEIPT, status: "pending" }} />
            <Button data-testid="open-market" onClick={() => setMarketOpen(true)}>
              {say("Market", "市场")}
            </Button>
          </div>
        </div>
      </div>
      {isMarketOpen && <Marketplace tab="skills" onClose={() => setMarketOpen(false)} />}
    </TestWindow>
  );
}
