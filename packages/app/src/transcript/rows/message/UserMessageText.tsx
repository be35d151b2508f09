import type { MouseEvent, ReactNode } from "react";
import { translate } from "../../../i18n/translate";
import { dispatchOpenDetail } from "../../../state/paneRequests";
import { ChunkedPlainText } from "../../../ui/ChunkedPlainText";
import { getDesktopBridge } from "../../../util/bridge";
import { parseUserTextLinks } from "../../timeline/userTextLinks";

/** A user's words with their links. A link opens beside the conversation, with Command or Control in the browser. */
export function UserMessageText(props: {
  readonly messageID: string;
  readonly text: string;
  readonly children?: ReactNode;
}) {
  const { messageID, text, children } = props;
  return (
    <div className="user-bubble-text" data-testid="msg-user" data-message-id={messageID}>
      {parseUserTextLinks(text).map((segment, index) => {
        const key = `${segment.kind}:${index}`;
        if (segment.kind === "text") return <ChunkedPlainText key={key} text={segment.text} />;
        const { kind, href, label } = segment;
        const isRepository = kind === "github-repository";
        const mark = isRepository ? "github-repository-link" : "user-message-link";
        return (
          <a
            key={key}
            className={mark}
            data-testid={mark}
            href={href}
            title={href}
            aria-label={isRepository ? translate("message.openGithubRepository", { repository: label }) : undefined}
            onClick={(event) => openLink(event, href)}
          >
            {isRepository && <GithubMark />}
            {label}
          </a>
        );
      })}
      {children}
    </div>
  );
}

function openLink(event: MouseEvent, url: string): void {
  event.preventDefault();
  const openExternal = getDesktopBridge()?.openExternal;
  if ((event.metaKey || event.ctrlKey) && openExternal) {
    // Nothing happens if the host refuses to open the link.
    void Promise.resolve(openExternal(url)).catch(() => {});
  } else dispatchOpenDetail({ kind: "url", url });
}

function GithubMark() {
  return (
    <svg className="github-mark" viewBox="0 0 24 24" fill="currentColor" aria-hidden="true">
      <path d="M12 .5a11.5 11.5 0 0 0-3.64 22.41c.58.1.79-.25.79-.56v-2c-3.2.7-3.88-1.36-3.88-1.36-.52-1.33-1.28-1.69-1.28-1.69-1.05-.71.08-.7.08-.7 1.16.08 1.77 1.19 1.77 1.19 1.03 1.76 2.7 1.25 3.36.96.1-.75.4-1.26.73-1.55-2.55-.29-5.24-1.28-5.24-5.68 0-1.26.45-2.28 1.19-3.09-.12-.29-.52-1.46.11-3.05 0 0 .97-.31 3.17 1.18a11 11 0 0 1 5.78 0c2.2-1.49 3.16-1.18 3.16-1.18.63 1.59.24 2.76.12 3.05.74.81 1.18 1.83 1.18 3.09 0 4.41-2.69 5.38-5.25 5.67.41.36.78 1.06.78 2.13v3.16c0 .31.21.67.8.56A11.5 11.5 0 0 0 12 .5Z" />
    </svg>
  );
}
