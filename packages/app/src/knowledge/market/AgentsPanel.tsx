import { useState } from "react";
import { translate, translateDynamic } from "../../i18n/translate";
import type { EngineClient } from "../../runtime/wire/engineClient";
import { SearchField } from "../../ui/Field";
import { groupAgents, type MarketAgent, readMarketAgents } from "./engineLists";
import { ListNote } from "./ListNote";
import { useEngineList } from "./useEngineList";

const NO_AGENTS: readonly MarketAgent[] = [];
const readAgents = async (api: EngineClient, directory: string): Promise<readonly MarketAgent[]> =>
  readMarketAgents(await api.listAgents(directory));

/** The catalogue's word for an engine's value, else the value. */
function wordFor(group: "agentCategory" | "agentMode" | "agentCost", value: string): string {
  const key = `market.${group}.${value}`;
  const text = translateDynamic(key);
  return text === key ? value : text;
}

/** The agents that the engine can give work to. */
export function AgentsPanel() {
  const { list: agents, ...state } = useEngineList(readAgents, NO_AGENTS);
  const [query, setQuery] = useState("");
  const groups = groupAgents(agents, query);
  return (
    <>
      <div className="market-toolbar">
        <SearchField
          type="search"
          label={translate("market.searchAgents")}
          placeholder={translate("market.searchAgents")}
          value={query}
          onChange={(event) => setQuery(event.currentTarget.value)}
        />
      </div>
      <ListNote {...state} isEmpty={groups.length === 0} />
      {groups.map(({ category, agents: members }) => (
        <section key={category}>
          <h3>{wordFor("agentCategory", category)}</h3>
          {members.map(({ name, mode, cost, description, useWhen, triggers = [] }) => (
            <div key={name} className="market-row">
              <div className="grow">
                <p className="market-line">
                  <b>{name}</b>
                  {mode && <span className="market-chip">{wordFor("agentMode", mode)}</span>}
                  {cost && <span className="market-chip">{wordFor("agentCost", cost)}</span>}
                </p>
                {description && <p>{description}</p>}
                {useWhen && (
                  <p className="muted">
                    {translate("market.agentUseWhen")} {useWhen}
                  </p>
                )}
                {triggers.length > 0 && (
                  <p className="market-line">
                    {[...new Set(triggers)].map((trigger) => (
                      <span key={trigger} className="market-chip">
                        {trigger}
                      </span>
                    ))}
                  </p>
                )}
              </div>
            </div>
          ))}
        </section>
      ))}
    </>
  );
}
