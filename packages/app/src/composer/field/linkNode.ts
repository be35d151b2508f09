import { asPlainRecord, stringOrEmpty } from "@ostrel/protocol/records";
import {
  $applyNodeReplacement,
  type EditorConfig,
  type LexicalNode,
  type SerializedTextNode,
  type Spread,
  TextNode,
} from "lexical";
import type { ComposerLinkMatch, LinkKind } from "./links";

interface LinkFields {
  /** The Markdown source, as it stands in the draft. */
  readonly raw: string;
  readonly target: string;
  readonly kind: LinkKind;
  readonly occurrenceId: string;
}

type SerializedLinkNode = Spread<LinkFields & { readonly label: string }, SerializedTextNode>;

let occurrences = 0;

/** A link of the draft, shown by its name and selected, moved and deleted as a whole. */
export class ComposerLinkNode extends TextNode {
  readonly __link: LinkFields;

  static override getType(): string {
    return "composer-link";
  }

  static override clone(node: ComposerLinkNode): ComposerLinkNode {
    return new ComposerLinkNode(node.__text, node.__link, node.__key);
  }

  static override importJSON(serialized: object): ComposerLinkNode {
    const { label, raw, target, kind, occurrenceId } = asPlainRecord(serialized) ?? {};
    const link: LinkFields = {
      raw: stringOrEmpty(raw),
      target: stringOrEmpty(target),
      kind: kind === "web" ? "web" : "file",
      occurrenceId: stringOrEmpty(occurrenceId),
    };
    return $applyNodeReplacement(new ComposerLinkNode(stringOrEmpty(label), link).setMode("token"));
  }

  constructor(label: string, link: LinkFields, key?: string) {
    super(label, key);
    this.__link = link;
  }

  get link(): LinkFields {
    return this.getLatest().__link;
  }

  override exportJSON(): SerializedLinkNode {
    return { ...super.exportJSON(), ...this.link, label: this.getTextContent(), type: "composer-link", version: 1 };
  }

  override createDOM(config: EditorConfig): HTMLElement {
    const element = super.createDOM(config);
    element.className = "composer-link-token";
    element.spellcheck = false;
    this.#mark(element);
    return element;
  }

  override updateDOM(previous: this, element: HTMLElement, config: EditorConfig): boolean {
    const isReplaced = super.updateDOM(previous, element, config);
    if (!isReplaced) this.#mark(element);
    return isReplaced;
  }

  #mark(element: HTMLElement): void {
    const { occurrenceId, kind, target } = this.__link;
    element.dataset["composerLink"] = occurrenceId;
    element.dataset["linkKind"] = kind;
    element.title = target;
  }

  override canInsertTextBefore(): boolean {
    return false;
  }

  override canInsertTextAfter(): boolean {
    return false;
  }

  override isTextEntity(): boolean {
    return true;
  }
}

export function $createLinkNode({ label, target, kind }: ComposerLinkMatch, raw: string): ComposerLinkNode {
  occurrences += 1;
  const occurrenceId = `composer-link-${occurrences}`;
  return $applyNodeReplacement(new ComposerLinkNode(label, { raw, target, kind, occurrenceId }).setMode("token"));
}

export function $isLinkNode(node: LexicalNode | null | undefined): node is ComposerLinkNode {
  return node instanceof ComposerLinkNode;
}
