import type { McpConfig, McpMap } from "@ostrel/protocol/engine";
import { useState } from "react";
import { requestFailureText } from "../../i18n/requestFailures";
import { translate } from "../../i18n/translate";
import type { EngineClient } from "../../runtime/wire/engineClient";
import { Button } from "../../ui/Button";
import { TextField } from "../../ui/Field";
import { Notice } from "../../ui/Notice";
import { StateMark } from "../../ui/StateMark";
import { splitCommandLine } from "./engineLists";
import { ListNote } from "./ListNote";
import { useEngineList, useMarketEngine } from "./useEngineList";

const NO_SERVERS: McpMap = {};
const readServers = (api: EngineClient, directory: string) => api.getMcp(directory);
const MARKS = { connected: "done", disabled: "idle", failed: "error" } as const;

function markOf(status: string) {
  const known = Object.entries(MARKS).find(([name]) => name === status);
  return known?.[1] ?? "unknown";
}

/** The tool servers of the engine. */
export function McpPanel() {
  const { api, directory } = useMarketEngine();
  const { list: servers, setList, reading, reload } = useEngineList(readServers, NO_SERVERS);
  const names = Object.entries(servers);
  return (
    <>
      <section>
        <h3>{translate("market.mcpList")}</h3>
        <ListNote reading={reading} reload={reload} isEmpty={names.length === 0} />
        {names.map(([name, { status }]) => (
          <ServerRow
            key={name}
            name={name}
            status={status}
            onConnect={() => api.mcpConnect(directory, name).finally(reload)}
            onDisconnect={() => api.mcpDisconnect(directory, name).finally(reload)}
          />
        ))}
      </section>
      <AddServer
        onAdd={async (name, config) => {
          const map = await api.addMcp(directory, name, config);
          if (map) setList(map);
          else await reload();
        }}
      />
    </>
  );
}

interface ServerRowProps {
  readonly name: string;
  readonly status: string;
  readonly onConnect: () => Promise<unknown>;
  readonly onDisconnect: () => Promise<unknown>;
}

function ServerRow({ name, status, onConnect, onDisconnect }: ServerRowProps) {
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const isConnected = status === "connected";
  const toggle = async () => {
    setBusy(true);
    setError(undefined);
    try {
      await (isConnected ? onDisconnect() : onConnect());
    } catch (failure) {
      setError(requestFailureText(failure));
    }
    setBusy(false);
  };
  return (
    <>
      <div className="market-row">
        <StateMark state={markOf(status)} />
        <b className="cut grow">{name}</b>
        <span className="muted">{status}</span>
        <Button
          size="s"
          busy={isBusy}
          // The second half of a double click would take the first one back.
          onClick={({ detail }) => {
            if (detail <= 1) void toggle();
          }}
        >
          {translate(isConnected ? "market.disconnect" : "market.connect")}
        </Button>
      </div>
      {error && <Notice tone="error">{error}</Notice>}
    </>
  );
}

function AddServer(props: { readonly onAdd: (name: string, config: McpConfig) => Promise<void> }) {
  const [kind, setKind] = useState<McpConfig["type"]>("local");
  const [name, setName] = useState("");
  const [command, setCommand] = useState("");
  const [url, setUrl] = useState("");
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const isLocal = kind === "local";
  const isReady = !isBusy && name.trim() !== "" && (isLocal ? command : url).trim() !== "";
  const add = async () => {
    setBusy(true);
    setError(undefined);
    try {
      await props.onAdd(
        name.trim(),
        isLocal
          ? { type: "local", command: splitCommandLine(command), enabled: true }
          : { type: "remote", url: url.trim(), enabled: true },
      );
      setName("");
      setCommand("");
      setUrl("");
    } catch (failure) {
      setError(requestFailureText(failure));
    }
    setBusy(false);
  };
  return (
    <section>
      <h3>{translate("market.mcpAdd")}</h3>
      <form
        className="market-form"
        onSubmit={(event) => {
          event.preventDefault();
          if (isReady) void add();
        }}
      >
        <TextField
          label={translate("market.mcpName")}
          placeholder={translate("market.mcpName")}
          value={name}
          onChange={(event) => setName(event.currentTarget.value)}
        />
        <div className="market-actions">
          {(["local", "remote"] as const).map((each) => (
            <Button key={each} size="s" pressed={each === kind} onClick={() => setKind(each)}>
              {each}
            </Button>
          ))}
        </div>
        {isLocal ? (
          <TextField
            key="command"
            className="mono"
            label="command"
            placeholder="bunx @modelcontextprotocol/server-everything"
            value={command}
            onChange={(event) => setCommand(event.currentTarget.value)}
          />
        ) : (
          <TextField
            key="url"
            className="mono"
            label="URL"
            placeholder="https://tools.example.com/sse"
            value={url}
            onChange={(event) => setUrl(event.currentTarget.value)}
          />
        )}
        {error && <Notice tone="error">{error}</Notice>}
        <Button type="submit" busy={isBusy} disabled={!isReady && !isBusy}>
          + {translate("market.mcpAddBtn")}
        </Button>
      </form>
    </section>
  );
}
