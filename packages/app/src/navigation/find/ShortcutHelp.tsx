import { Keyboard } from "lucide-react";
import { useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { SearchField } from "../../ui/Field";
import { formatShortcutLabel, listShortcuts, shortcutMatchesFilter } from "../../ui/shortcuts";
import "./find.css";

/** All keys of the application; mount it while it is open. */
export function ShortcutHelp({ onClose }: { readonly onClose: () => void }) {
  useLocale();
  const field = useRef<HTMLInputElement>(null);
  const [query, setQuery] = useState("");
  const shortcuts = listShortcuts()
    .map((shortcut) => ({
      id: shortcut.id,
      label: translate(shortcut.labelKey),
      keys: formatShortcutLabel(shortcut),
    }))
    .filter(({ label, keys }) => shortcutMatchesFilter(query, label, keys));
  const clear = () => {
    setQuery("");
    field.current?.focus();
  };
  return (
    <Dialog
      title={
        <span className="shortcut-title">
          <Keyboard className="i" />
          {translate("shortcuts.title")}
        </span>
      }
      closeLabel={translate("shortcuts.close")}
      data-testid="shortcut-help"
      onClose={onClose}
    >
      <SearchField
        ref={field}
        label={translate("ws.shortcut.search")}
        placeholder={translate("ws.shortcut.placeholder")}
        value={query}
        onChange={(event) => setQuery(event.currentTarget.value)}
        trailing={
          query !== "" && (
            <Button tone="quiet" size="s" onClick={clear}>
              {translate("ws.shortcut.clear")}
            </Button>
          )
        }
      />
      {shortcuts.length > 0 ? (
        <ul className="shortcut-list">
          {shortcuts.map(({ id, label, keys }) => (
            <li key={id} data-testid={`shortcut-${id}`}>
              <span className="grow">{label}</span>
              <kbd>{keys}</kbd>
            </li>
          ))}
        </ul>
      ) : (
        <p className="shortcut-list muted" role="status">
          {translate("ws.shortcut.empty")}
        </p>
      )}
    </Dialog>
  );
}
