/** Reading the XML parts of office documents. */

export function parseXml(text: string): Element {
  const { documentElement } = new DOMParser().parseFromString(text, "application/xml");
  if (documentElement.getElementsByTagName("parsererror").length > 0 || documentElement.tagName === "parsererror") {
    throw new Error("Broken XML");
  }
  return documentElement;
}

/** Some programs write names with a prefix. */
export function all(parent: Element | undefined, name: string): Element[] {
  return parent ? [...parent.getElementsByTagNameNS("*", name)] : [];
}

export function child(parent: Element | undefined, name: string): Element | undefined {
  return parent && [...parent.children].find((element) => element.localName === name);
}

export function attribute(element: Element | undefined, name: string): string | undefined {
  return element?.getAttribute(name) ?? undefined;
}

/** Whatever prefix the file gives it. */
export function prefixedAttribute(element: Element | undefined, name: string): Attr | undefined {
  return [...(element?.attributes ?? [])].find(({ localName }) => localName === name);
}

export function numberOf(element: Element | undefined, name: string): number | undefined {
  const text = attribute(element, name);
  const value = Number(text);
  return text === undefined || Number.isNaN(value) ? undefined : value;
}

export function isOn(element: Element | undefined, name: string): boolean {
  const text = attribute(element, name);
  return text === "1" || text === "true";
}

/** <b/> is on, <b val="0"/> is off. */
export function hasMark(parent: Element | undefined, name: string): boolean {
  const mark = child(parent, name);
  const value = attribute(mark, "val");
  return mark !== undefined && value !== "0" && value !== "false" && value !== "none";
}

/** A new element with the namespace and the prefix of `like`. */
export function make(like: Element, name: string, ...content: readonly (Node | string)[]): Element {
  const prefix = like.prefix ? `${like.prefix}:` : "";
  const element = like.ownerDocument.createElementNS(like.namespaceURI, prefix + name);
  element.append(...content);
  return element;
}
