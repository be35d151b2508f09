import { type ComponentType, useEffect, useState } from "react";
import { createRoot } from "react-dom/client";
import "../src/ui/tokens.css";
import "../src/ui/base.css";
import "./gallery.css";
import { setLocale } from "../src/i18n/translate";
import { useLocale } from "../src/i18n/useLocale";
import { Tooltips } from "../src/ui/Tooltip";
import { THEMES } from "../src/util/themes";
import { PAGES } from "./pages";

const THEME_NAMES = THEMES.map(({ name }) => name);
const SIZES = ["12", "14", "16", "18", "20"];

const query = new URLSearchParams(location.search);
const pick = (name: string, values: readonly string[], fallback: string): string => {
  const wanted = query.get(name) ?? "";
  return values.includes(wanted) ? wanted : fallback;
};

interface Choices {
  page: string;
  theme: string;
  size: string;
}

function applyChoices({ page, theme, size }: Choices, lang: string): void {
  const root = document.documentElement;
  root.dataset["theme"] = theme;
  root.style.setProperty("--ui-font-size", `${size}px`);
  root.style.setProperty("--conversation-font-size", `${size}px`);
  const next = new URLSearchParams(location.search);
  for (const [key, value] of Object.entries({ page, theme, size, lang })) next.set(key, value);
  history.replaceState(null, "", `?${next}`);
}

function Picker(props: { label: string; value: string; values: readonly string[]; onChange: (value: string) => void }) {
  return (
    <label>
      {props.label}{" "}
      <select value={props.value} onChange={(event) => props.onChange(event.currentTarget.value)}>
        {props.values.map((value) => (
          <option key={value}>{value}</option>
        ))}
      </select>
    </label>
  );
}

function Gallery() {
  const names = [...PAGES.keys()];
  const [choices, setChoices] = useState<Choices>({
    page: pick("page", names, names.includes("kit") ? "kit" : (names[0] ?? "")),
    theme: pick("theme", THEME_NAMES, "white"),
    size: pick("size", SIZES, "14"),
  });
  const [View, setView] = useState<ComponentType>();
  const [error, setError] = useState("");
  const locale = useLocale();
  const change = (patch: Partial<Choices>): void => setChoices((last) => ({ ...last, ...patch }));

  useEffect(() => applyChoices(choices, locale), [choices, locale]);
  useEffect(() => {
    let wanted = true;
    document.body.removeAttribute("data-gallery-ready");
    PAGES.get(choices.page)?.().then(
      (page) => {
        if (!wanted) return;
        setError("");
        setView(() => page.default);
      },
      (reason: unknown) => wanted && setError(String(reason)),
    );
    return () => {
      wanted = false;
    };
  }, [choices.page]);
  useEffect(() => {
    if (View || error) document.body.dataset["galleryReady"] = choices.page;
  }, [View, error, choices.page]);

  return (
    <>
      {!query.has("bare") && (
        <nav className="gallery-bar" aria-label="Gallery">
          <Picker label="Page" value={choices.page} values={names} onChange={(page) => change({ page })} />
          <Picker label="Theme" value={choices.theme} values={THEME_NAMES} onChange={(theme) => change({ theme })} />
          <Picker
            label="Language"
            value={locale}
            values={["zh-CN", "en"]}
            onChange={(lang) => setLocale(lang === "en" ? "en" : "zh-CN")}
          />
          <Picker label="Text" value={choices.size} values={SIZES} onChange={(size) => change({ size })} />
        </nav>
      )}
      <main className="gallery-page">{error ? <pre>{error}</pre> : View && <View />}</main>
      <Tooltips />
    </>
  );
}

if (query.has("lang")) setLocale(query.get("lang") === "en" ? "en" : "zh-CN");
const root = document.getElementById("gallery");
if (root) createRoot(root).render(<Gallery />);
