import { Component, createRef, type ReactNode } from "react";
import { captureSelection, invalidateSelectionGroup, restoreSelection, type SelectionSnapshot } from "./selection";

interface SelectionPreservingBoundaryProps {
  /** Another identity is another text: a selection in it doesn't carry over. */
  readonly identity: string;
  readonly children: ReactNode;
}

/** What is selected in the texts that go. An answer that moves to another row takes it along. */
const leaving = new Map<string, SelectionSnapshot>();

/** A class, since only a class can read the selection right before the document changes. */
export class SelectionPreservingBoundary extends Component<SelectionPreservingBoundaryProps> {
  readonly #root = createRef<HTMLDivElement>();

  override getSnapshotBeforeUpdate(): SelectionSnapshot | null {
    const root = this.#root.current;
    return (root && captureSelection(root)) ?? null;
  }

  override componentDidUpdate(
    previous: SelectionPreservingBoundaryProps,
    _state: unknown,
    snapshot: SelectionSnapshot | null,
  ): void {
    const root = this.#root.current;
    if (!root || !snapshot) return;
    if (previous.identity === this.props.identity) restoreSelection(root, snapshot);
    else invalidateSelectionGroup(root, snapshot);
  }

  override componentDidMount(): void {
    const root = this.#root.current;
    const snapshot = leaving.get(this.props.identity);
    if (!root || !snapshot) return;
    const { group, anchor, suffix } = snapshot;
    // A triple click on the last line selects up to the status line below it, which doesn't move along.
    if (suffix !== undefined) group[anchor ? "focus" : "anchor"] = { node: root, offset: root.childNodes.length };
    restoreSelection(root, snapshot);
  }

  override componentWillUnmount(): void {
    const { identity } = this.props;
    const root = this.#root.current;
    const snapshot = root && captureSelection(root);
    if (!snapshot) return;
    leaving.set(identity, snapshot);
    // Only then is it known whether both ends have come along: each may stand in a text of its own.
    queueMicrotask(() => {
      leaving.delete(identity);
      const { anchor, focus } = snapshot.group;
      if (!anchor.node.isConnected || !focus.node.isConnected) invalidateSelectionGroup(root, snapshot);
    });
  }

  override render(): ReactNode {
    return (
      <div ref={this.#root} style={{ display: "contents" }}>
        {this.props.children}
      </div>
    );
  }
}
