import { useMemo, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { ChunkedPlainText } from "../../ui/ChunkedPlainText";
import { useCopyMark } from "../../ui/hooks";
import { Tab, TabList } from "../../ui/Tabs";
import { getDesktopBridge } from "../../util/bridge";
import { buildSandboxedDocument, HTML_PREVIEW_SANDBOX, hasExternalHtmlResources } from "./sandboxedHtml";
import "./HtmlPreview.css";

const COPIED_MS = 1500;

export interface HtmlPreviewProps {
  readonly html: string;
  readonly title: string;
  /** The file itself, for opening it outside. */
  readonly openPath?: string | undefined;
  readonly sessionID?: string | undefined;
}

/** A page in a frame of its own: its scripts run, but reach neither the application nor the network. */
export default function HtmlPreview({ html, title, openPath, sessionID }: HtmlPreviewProps) {
  useLocale();
  const [shown, setShown] = useState("preview");
  const { state, copy } = useCopyMark(COPIED_MS);
  const page = useMemo(() => buildSandboxedDocument(html), [html]);
  const isCut = useMemo(() => hasExternalHtmlResources(html), [html]);
  const openLocalFile = getDesktopBridge()?.openLocalFile;
  const openOutside = async () => {
    if (!openPath) return;
    try {
      await openLocalFile?.({ path: openPath, ...(sessionID && { sessionID }) });
    } catch {
      // The host couldn't open the file; the page stays readable here.
    }
  };
  return (
    <div className="html-preview">
      {isCut && (
        <div className="html-preview-note" role="note">
          <span className="grow">{translate("html.externalBlocked")}</span>
          {openPath && openLocalFile && (
            <Button size="s" onClick={() => void openOutside()}>
              {translate("html.openExternal")}
            </Button>
          )}
        </div>
      )}
      <div className="html-preview-bar">
        <TabList label={title} value={shown} onChange={setShown}>
          <Tab value="preview">{translate("html.preview")}</Tab>
          <Tab value="source">{translate("html.source")}</Tab>
        </TabList>
        <span className="grow" />
        <span className="html-preview-badge" data-tip={translate("html.sandboxWhy")}>
          {translate("html.sandbox")}
        </span>
        <Button tone="quiet" size="s" onClick={() => void copy(html)}>
          {translate(state === "copied" ? "code.copied" : "code.copy")}
        </Button>
      </div>
      {shown === "preview" ? (
        <iframe
          name="ostrel-html-preview"
          title={title}
          srcDoc={page}
          sandbox={HTML_PREVIEW_SANDBOX}
          referrerPolicy="no-referrer"
        />
      ) : (
        <pre className="html-preview-source">
          <ChunkedPlainText text={html} />
        </pre>
      )}
    </div>
  );
}
