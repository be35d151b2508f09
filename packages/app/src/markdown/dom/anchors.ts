/** Where links like "#usage" lead within their text: to an element of that name, or to the heading that says it. */
export function findAnchor(link: Element, href: string): Element | undefined {
  const text = link.closest(".markdown-progressive") ?? link.closest(".prose");
  const name = decodeAnchor(href.slice(1));
  if (!text || name === "") return undefined;
  const named = [...text.querySelectorAll("[id], a[name]")].find(
    (element) => element.id === name || element.getAttribute("name") === name,
  );
  if (named) return named;
  const counts = new Map<string, number>();
  return [...text.querySelectorAll("h1, h2, h3, h4, h5, h6")].find((heading) => {
    const slug = headingSlug(heading.textContent);
    const earlier = counts.get(slug) ?? 0;
    counts.set(slug, earlier + 1);
    return name.toLowerCase() === (earlier === 0 ? slug : `${slug}-${earlier}`);
  });
}

function decodeAnchor(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    // The text isn't encoded.
    return text;
  }
}

/** As GitHub names headings, which is how tables of contents are written. */
function headingSlug(heading: string): string {
  return heading
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}_ -]/gu, "")
    .replaceAll(" ", "-");
}
