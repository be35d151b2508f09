import { useEffect, useState } from "react";
import { buildKnowledgeReferenceQuestion, parseKnowledgeReference } from "../../composer/knowledge/references";
import { inLanguage, translate, translatePhrase } from "../../i18n/translate";
import { useRuntimeBoot } from "../../runtime/provider/hooks";
import { Button } from "../../ui/Button";
import { Disclosure } from "../../ui/Disclosure";
import { TextArea } from "../../ui/Field";
import { useSecondClock, useStoreValue } from "../../ui/hooks";
import { Notice } from "../../ui/Notice";
import { Spinner } from "../../ui/StateMark";
import { sendPageEvent } from "../../util/pageEvents";
import { OpenKnowledgeServiceButton } from "../credentials/OpenKnowledgeServiceButton";
import { knowledgeAccountStatusText } from "../link/accountStatus";
import { KnowledgePages } from "./KnowledgePages";
import { KnowledgeCatalogue, KnowledgePublishing } from "./KnowledgeProjects";
import { createKnowledgeBrowser, hasAccount, type KnowledgeSectionProps } from "./knowledgeBrowser";

export interface MarketKnowledgePanelProps extends Pick<KnowledgeSectionProps, "onAsk"> {
  /** Chooses the knowledge project of the workspace. */
  readonly onUse?: (() => void) | undefined;
}

/** The knowledge service: its account, projects and pages. What the agent is to do with them goes into the draft. */
export function MarketKnowledgePanel({ onAsk, onUse }: MarketKnowledgePanelProps) {
  const { directory } = useRuntimeBoot();
  const [browser] = useState(createKnowledgeBrowser);
  const state = useStoreValue(browser);
  // The host answers for the window's workspace: what it said doesn't hold for another one.
  useEffect(() => browser.start(), [browser, directory]);
  const { running, error, notice } = state;
  const section = { browser, state, onAsk };
  return (
    <div className="market-knowledge" data-testid="market-knowledge">
      <Account {...section} onUse={onUse} />
      <div className="market-progress">
        {running && <Progress {...running} onCancel={browser.cancel} />}
        {error && <Notice tone="error" title={translatePhrase(error)} />}
        {notice && <p role="status">{translatePhrase(notice)}</p>}
      </div>
      <KnowledgeCatalogue {...section} />
      <KnowledgePages {...section} />
      <KnowledgePublishing {...section} directory={directory} />
      <section>
        <Disclosure summary={inLanguage("兼容设置 · 工作区默认", "Compatibility · Workspace default")}>
          <Button
            disabled={running !== undefined}
            onClick={() => sendPageEvent("ostrel:open-workspace-knowledge", { directory })}
          >
            {translate("ws.knowledge.workspaceDefault")}
          </Button>
        </Disclosure>
        <Reference {...section} />
      </section>
    </div>
  );
}

function Account({ browser, state, onUse }: KnowledgeSectionProps & MarketKnowledgePanelProps) {
  const profile = state.summary?.profile;
  const isBusy = state.running !== undefined;
  const isReady = !isBusy && hasAccount(state);
  return (
    <section>
      <h3>{translate("ws.knowledge.title")}</h3>
      <p>
        <b>{profile?.actor.username || "Knowledge Nexil"}</b>{" "}
        <span className="muted">{knowledgeAccountStatusText(state.summary)}</span>
      </p>
      <div className="market-actions">
        {profile && <OpenKnowledgeServiceButton endpoint={profile.endpoint} disabled={isBusy} />}
        <Button size="s" disabled={!isReady || !onUse} onClick={onUse}>
          {translate("ws.knowledge.chooseDefault")}
        </Button>
        <Button size="s" disabled={!isReady} onClick={browser.checkConnection}>
          {translate("ws.knowledge.check")}
        </Button>
        <Button size="s" disabled={isBusy} onClick={() => sendPageEvent("ostrel:open-knowledge-settings")}>
          {translate("ws.knowledge.token")}
        </Button>
      </div>
      {profile && (
        <Disclosure summary={translate("ws.knowledge.details")}>
          <dl>
            <dt>Nexil</dt>
            <dd>{profile.endpoint}</dd>
            <dt>{translate("ws.knowledge.account")}</dt>
            <dd>{profile.actor.id}</dd>
          </dl>
        </Disclosure>
      )}
    </section>
  );
}

function Progress(props: { readonly label: string; readonly since: number; readonly onCancel: () => void }) {
  const { label, since, onCancel } = props;
  const seconds = Math.floor((useSecondClock(true, since) - since) / 1000);
  return (
    <div className="market-actions">
      <Spinner />
      <span role="status" className="grow num">
        {translatePhrase(label)}
        {seconds > 2 ? translate("ws.knowledge.seconds", { n: seconds }) : "…"}
      </span>
      <Button size="s" tone="quiet" onClick={onCancel}>
        {translate("ws.knowledge.cancel")}
      </Button>
    </div>
  );
}

/** A pointer to a page that was copied elsewhere. */
function Reference({ browser, state, onAsk }: KnowledgeSectionProps) {
  const [text, setText] = useState("");
  const append = () => {
    try {
      const question = buildKnowledgeReferenceQuestion(parseKnowledgeReference(text));
      browser.showError(undefined);
      onAsk?.(question);
    } catch (error) {
      browser.showError((error instanceof Error && error.message) || "引用格式无效");
    }
  };
  return (
    <Disclosure summary={translate("ws.knowledge.quodra")}>
      <TextArea
        label={translate("ws.knowledge.reference")}
        placeholder={translate("ws.knowledge.referencePlaceholder")}
        rows={5}
        value={text}
        onChange={(event) => setText(event.currentTarget.value)}
      />
      <Button disabled={state.running !== undefined || !onAsk || text.trim() === ""} onClick={append}>
        {translate("ws.knowledge.appendReference")}
      </Button>
      <p className="muted">{translate(onAsk ? "ws.knowledge.permissions" : "ws.knowledge.sessionHint")}</p>
    </Disclosure>
  );
}
