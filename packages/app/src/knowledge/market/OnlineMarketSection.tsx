import { useState } from "react";
import { requestFailureText } from "../../i18n/requestFailures";
import { type MessageDescriptor, makeMessageDescriptor, resolveMessage, translate } from "../../i18n/translate";
import type { EngineClient } from "../../runtime/wire/engineClient";
import { Button } from "../../ui/Button";
import { TextField } from "../../ui/Field";
import { Notice } from "../../ui/Notice";
import { ListNote } from "./ListNote";
import { useEngineList, useMarketEngine } from "./useEngineList";

type MarketItems = Awaited<ReturnType<EngineClient["marketplaceList"]>>;

/** The plugins of one market, or why they can't be read: then they are read again when the market is opened again. */
type Plugins = MarketItems | string;

const NO_MARKETS: MarketItems = [];
const readMarkets = (api: EngineClient, directory: string) => api.marketplaceList(directory);

/** Markets that the engine knows, and their plugins. */
export function OnlineMarketSection() {
  const { api, directory } = useMarketEngine();
  const { list: markets, reading, reload } = useEngineList(readMarkets, NO_MARKETS);
  const [opened, setOpened] = useState<string>();
  const [plugins, setPlugins] = useState<ReadonlyMap<string, Plugins>>(new Map());
  const [source, setSource] = useState("");
  const [isBusy, setBusy] = useState(false);
  const [notice, setNotice] = useState<string | MessageDescriptor>();

  const toggle = async (name: string) => {
    setOpened(opened === name ? undefined : name);
    if (opened === name || Array.isArray(plugins.get(name))) return;
    const list = await api.marketplacePlugins(directory, name).catch(requestFailureText);
    setPlugins((known) => new Map(known).set(name, list));
  };
  const run = async (task: () => Promise<MessageDescriptor>) => {
    setBusy(true);
    setNotice(undefined);
    try {
      setNotice(await task());
    } catch (error) {
      const message = error instanceof Error ? error.message : "";
      setNotice(message || makeMessageDescriptor("market.installFailed"));
    } finally {
      setBusy(false);
    }
  };
  const install = (market: string, name: string) =>
    run(async () => {
      await api.marketplaceInstall(directory, `${name}@${market}`);
      return makeMessageDescriptor("market.installed", { name });
    });
  const add = () =>
    run(async () => {
      await api.marketplaceAdd(directory, source.trim());
      setSource("");
      await reload();
      return makeMessageDescriptor("market.marketAdded");
    });

  return (
    <section>
      <h3>{translate("market.online")}</h3>
      {notice && <p role="status">{resolveMessage(notice)}</p>}
      <ListNote
        reading={reading}
        reload={reload}
        isEmpty={markets.length === 0}
        empty={translate("market.onlineEmpty")}
      />
      {markets.map((market) => {
        const isOpen = opened === market.name;
        return (
          <div key={market.name}>
            <button
              type="button"
              className="market-toggle"
              aria-expanded={isOpen}
              onClick={() => void toggle(market.name)}
            >
              {isOpen ? "▾" : "▸"} <b>{market.name}</b> <span className="muted cut">{market.source}</span>
            </button>
            {isOpen && (
              <PluginList
                plugins={plugins.get(market.name)}
                isBusy={isBusy}
                onInstall={(name) => void install(market.name, name)}
              />
            )}
          </div>
        );
      })}
      <form
        className="market-toolbar"
        onSubmit={(event) => {
          event.preventDefault();
          if (source.trim() && !isBusy) void add();
        }}
      >
        <TextField
          label={translate("market.addMarket")}
          placeholder={translate("market.addPlaceholder")}
          value={source}
          onChange={(event) => setSource(event.currentTarget.value)}
        />
        <Button type="submit" disabled={isBusy || source.trim() === ""}>
          + {translate("market.addMarket")}
        </Button>
      </form>
    </section>
  );
}

function PluginList(props: {
  readonly plugins: Plugins | undefined;
  readonly isBusy: boolean;
  readonly onInstall: (name: string) => void;
}) {
  const { plugins, isBusy, onInstall } = props;
  if (!plugins) return <p className="muted market-plugins">…</p>;
  if (typeof plugins === "string") return <Notice tone="error">{plugins}</Notice>;
  if (plugins.length === 0) return <p className="muted market-plugins">{translate("market.empty")}</p>;
  return (
    <div className="market-plugins">
      {plugins.map(({ name, description }) => (
        <div key={name} className="market-row">
          <div className="grow">
            <b>{name}</b>
            {description && <p>{description}</p>}
          </div>
          <Button size="s" disabled={isBusy} onClick={() => onInstall(name)}>
            {translate("market.install")}
          </Button>
        </div>
      ))}
    </div>
  );
}
