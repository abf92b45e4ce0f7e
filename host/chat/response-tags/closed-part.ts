/**
 * The text up to the end of the last closing tag. A model that is stuck in a loop writes thousands
 * of opening tags, and a pattern would search the whole rest of the text from each of them.
 */
export function closedPart(text: string, closingTag: RegExp): string {
  let end = 0;
  for (const match of text.matchAll(closingTag)) end = match.index + match[0].length;
  return text.slice(0, end);
}

/** Removes the matches of a pattern that ends with the closing tag. */
export function removeElements(text: string, element: RegExp, closingTag: RegExp): string {
  const closed = closedPart(text, closingTag);
  return closed.replace(element, "") + text.slice(closed.length);
}
