import { useState } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { joinLabel } from "../../i18n/format";
import { requestFailureText } from "../../i18n/requestFailures";
import {
  type MessageDescriptor,
  makeMessageDescriptor,
  resolveMessage,
  translate,
  translatePhrase,
} from "../../i18n/translate";
import type { EngineClient } from "../../runtime/wire/engineClient";
import { Button } from "../../ui/Button";
import { SearchField } from "../../ui/Field";
import { getDesktopBridge } from "../../util/bridge";
import {
  groupSkills,
  normalizeSkillEntry,
  removableSkillFolder,
  type SkillEntry,
  type SkillSourceKind,
} from "./engineLists";
import { KnowledgeSkillCard } from "./KnowledgeSkillCard";
import { ListNote } from "./ListNote";
import { OnlineMarketSection } from "./OnlineMarketSection";
import { useEngineList, useMarketEngine } from "./useEngineList";

const SKILL_GROUP_TITLES: Readonly<Record<SkillSourceKind, MessageKey | undefined>> = {
  mine: "ws.market.mine",
  orvane: "ws.market.orvane",
  claude: undefined, // a name, the same in both languages
  marketplace: "ws.market.marketplace",
  builtin: "ws.market.builtin",
};

const NO_SKILLS: readonly SkillEntry[] = [];
const readSkills = async (api: EngineClient, directory: string): Promise<readonly SkillEntry[]> =>
  (await api.listSkills(directory)).map(normalizeSkillEntry);

export interface SkillsPanelProps {
  readonly onUseKnowledge?: (() => void) | undefined;
  readonly onManageKnowledge: () => void;
}

/** The skills that the engine finds, by where they come from. */
export function SkillsPanel({ onUseKnowledge, onManageKnowledge }: SkillsPanelProps) {
  const { api, directory } = useMarketEngine();
  const bridge = getDesktopBridge();
  const { list: skills, reading, reload } = useEngineList(readSkills, NO_SKILLS);
  const [query, setQuery] = useState("");
  const [notice, setNotice] = useState<string | MessageDescriptor>();
  const [removing, setRemoving] = useState<string>();
  const groups = groupSkills(skills, query);
  const showsKnowledge = query.trim() === "" || /knowledge|知识|资料/i.test(query);

  /** The engine keeps its list until the workspace is loaded anew. */
  const finish = async (result: string | MessageDescriptor) => {
    setNotice(result);
    await api.disposeInstance(directory).catch(() => {}); // the list is read again in any case
    await reload();
  };
  const install = async () => {
    try {
      const result = await bridge?.installSkill?.();
      if (result && "error" in result) setNotice(result.error);
      else if (result) await finish(makeMessageDescriptor("market.installed", { name: result.name }));
    } catch (error) {
      setNotice(joinLabel(translate("market.installFailed"), requestFailureText(error)));
    }
  };
  const remove = async (name: string, folder: string) => {
    setRemoving(folder);
    try {
      const result = await bridge?.removeSkill?.(folder);
      if (result && "error" in result) setNotice(result.error);
      else if (result) await finish(makeMessageDescriptor("market.removed", { name }));
    } catch (error) {
      // Some of the skill's files may be gone, so the list is read again.
      await finish(requestFailureText(error));
    } finally {
      setRemoving(undefined);
    }
  };

  return (
    <>
      <div className="market-toolbar">
        <SearchField
          type="search"
          label={translate("market.searchSkills")}
          placeholder={translate("market.searchSkills")}
          value={query}
          onChange={(event) => setQuery(event.currentTarget.value)}
        />
        {bridge?.installSkill && <Button onClick={() => void install()}>+ {translate("market.installSkill")}</Button>}
      </div>
      {notice && (
        <p role="status" className="market-progress">
          {typeof notice === "string" ? translatePhrase(notice) : resolveMessage(notice)}
        </p>
      )}
      {showsKnowledge && <KnowledgeSkillCard onUse={onUseKnowledge} onManage={onManageKnowledge} />}
      {groups.map(({ kind, skills: members }) => {
        const title = SKILL_GROUP_TITLES[kind];
        return (
          <section key={kind}>
            <h3>{title ? translate(title) : "Claude"}</h3>
            {members.map((skill) => {
              const { name, description, location } = skill;
              const folder = kind === "mine" ? removableSkillFolder(skill) : undefined;
              return (
                <div key={`${location} ${name}`} className="market-row">
                  <div className="grow">
                    <b>{name}</b>
                    {description && <p>{description}</p>}
                    <p className="muted cut">{location}</p>
                  </div>
                  {folder !== undefined && bridge?.removeSkill && (
                    <RemoveButton
                      busy={removing === folder}
                      disabled={removing !== undefined && removing !== folder}
                      onRemove={() => void remove(name, folder)}
                    />
                  )}
                </div>
              );
            })}
          </section>
        );
      })}
      <ListNote reading={reading} reload={reload} isEmpty={groups.length === 0} />
      <OnlineMarketSection />
    </>
  );
}

/** Deletes a folder for good, so the first press only asks. */
function RemoveButton(props: { readonly busy: boolean; readonly disabled: boolean; readonly onRemove: () => void }) {
  const { busy, disabled, onRemove } = props;
  const [isAsking, setAsking] = useState(false);
  return (
    <Button
      size="s"
      tone={isAsking ? "danger" : "plain"}
      busy={busy}
      disabled={disabled}
      onBlur={() => setAsking(false)}
      onMouseLeave={() => setAsking(false)}
      onClick={({ detail }) => {
        // The second half of a double click answers no question, nor does it mean the next skill, which has moved up.
        if (detail > 1) return;
        setAsking(!isAsking);
        if (isAsking) onRemove();
      }}
    >
      {translate(isAsking ? "market.confirmRemove" : "market.remove")}
    </Button>
  );
}
