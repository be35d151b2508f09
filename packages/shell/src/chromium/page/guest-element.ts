import type { GuestEvent, GuestState } from "./channel";
import type { Link } from "./link";

type Take = (state: GuestState, events: readonly GuestEvent[]) => void;

/**
 * Defines `shell-guest`, which shows a page of the built-in browser and has the members of Electron's `webview`. This
 * is the half of it that the page can reach. The picture and the user's input belong to the other script, which finds
 * the element through `node`.
 */
export function defineGuestElement(node: EventTarget, link: Link, states: Map<number, Take>): void {
  let lastId = 0;

  class ShellGuest extends HTMLElement {
    static readonly observedAttributes = ["src"];
    #id = 0;
    #state: GuestState = { url: "", title: "", back: false, forward: false, id: 0 };

    connectedCallback(): void {
      lastId += 1;
      this.#id = lastId;
      states.set(this.#id, (state, events) => {
        this.#state = state;
        for (const [type, members] of events) this.dispatchEvent(Object.assign(new Event(type), members));
      });
      node.dispatchEvent(new FocusEvent("main:element", { relatedTarget: this, detail: this.#id }));
      this.#tell("open", this.getAttribute("partition") ?? "", this.src);
    }
    disconnectedCallback(): void {
      this.#tell("close");
      states.delete(this.#id);
      this.#id = 0;
      this.#state = { ...this.#state, id: 0 };
    }
    attributeChangedCallback(_name: string, _before: string | null, src: string | null): void {
      if (this.#id) this.#tell("load", src ?? "");
    }
    #tell(...report: unknown[]): void {
      if (this.#id) link.call("guest", [this.#id, ...report]);
    }

    get src(): string {
      return this.getAttribute("src") ?? "";
    }
    set src(url: string) {
      this.setAttribute("src", url);
    }
    getURL = () => this.#state.url;
    getTitle = () => this.#state.title;
    canGoBack = () => this.#state.back;
    canGoForward = () => this.#state.forward;
    goBack = () => this.#tell("back");
    goForward = () => this.#tell("forward");
    reloadIgnoringCache = () => this.#tell("reload");
    stop = () => this.#tell("stop");
    getWebContentsId(): number {
      if (!this.#state.id) throw new Error("The guest isn't attached yet");
      return this.#state.id;
    }
  }
  customElements.define("shell-guest", ShellGuest);
}
