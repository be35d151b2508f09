import type { MarkedToken, Token, Tokens } from "marked";
import { Fragment, type ReactNode, useMemo } from "react";
import { createMarkdownReader } from "../../thread/models/stuckText";
import { openExternalLink } from "../../util/bridge";
import "./ReleaseNotes.css";

const lexer = createMarkdownReader().setOptions({ gfm: true, breaks: true });

/** The address of a web page; nothing for anything else. */
function safeReleaseNoteLink(target: string): string | undefined {
  const url = URL.parse(target);
  return url?.protocol === "https:" || url?.protocol === "http:" ? url.href : undefined;
}

/** The notes come from outside: a few kinds become elements, all others their own source as text. */
export function ReleaseNotes({ text }: { readonly text: string }) {
  const tokens = useMemo(() => lexer.lexer(text), [text]);
  return <div className="release-notes">{renderReleaseNoteTokens(tokens)}</div>;
}

function renderReleaseNoteTokens(tokens: readonly Token[] | undefined): ReactNode {
  return (tokens ?? []).map((token, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text have no identity and never move
    <Fragment key={index}>
      {isShownKind(token) ? (
        renderToken(token)
      ) : (
        <span className="release-source">{token.raw.replace(/\n+$/, "")}</span>
      )}
    </Fragment>
  ));
}

const KINDS: ReadonlySet<string> = new Set([
  ...["space", "heading", "paragraph", "text", "escape", "image", "strong", "em", "del", "br"],
  ...["codespan", "code", "list", "link"],
]);

const isShownKind = (token: Token): token is MarkedToken => KINDS.has(token.type);

function renderToken(token: MarkedToken): ReactNode {
  switch (token.type) {
    case "space":
      return null;
    case "heading": {
      const Heading = token.depth <= 2 ? "h4" : "h5";
      return <Heading>{renderReleaseNoteTokens(token.tokens)}</Heading>;
    }
    case "paragraph":
      return <p>{renderReleaseNoteTokens(token.tokens)}</p>;
    case "text":
      return token.tokens ? renderReleaseNoteTokens(token.tokens) : token.text;
    case "escape":
    case "image":
      return token.text;
    case "strong":
      return <strong>{renderReleaseNoteTokens(token.tokens)}</strong>;
    case "em":
      return <em>{renderReleaseNoteTokens(token.tokens)}</em>;
    case "del":
      return <del>{renderReleaseNoteTokens(token.tokens)}</del>;
    case "br":
      return <br />;
    case "codespan":
      return <code>{token.text}</code>;
    case "code":
      return (
        <pre>
          <code>{token.text}</code>
        </pre>
      );
    case "list":
      return <NoteList list={token} />;
    case "link":
      return <NoteLink link={token} />;
    default:
      return token.raw;
  }
}

function NoteList({ list }: { readonly list: Tokens.List }) {
  const items = list.items.map((item, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: as above
    <li key={index}>{renderReleaseNoteTokens(item.tokens)}</li>
  ));
  if (!list.ordered) return <ul>{items}</ul>;
  return <ol start={typeof list.start === "number" ? list.start : undefined}>{items}</ol>;
}

function NoteLink({ link }: { readonly link: Tokens.Link }) {
  const href = safeReleaseNoteLink(link.href);
  const content = renderReleaseNoteTokens(link.tokens);
  if (!href) return content;
  return (
    <a
      href={href}
      target="_blank"
      rel="noopener noreferrer"
      onClick={(event) => {
        event.preventDefault();
        // The link stays where it is; another press tries again.
        openExternalLink(href).catch(() => {});
      }}
    >
      {content}
    </a>
  );
}
