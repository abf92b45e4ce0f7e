/** What differs between two texts, in one piece, with some of what is around it. */
export interface TextChange {
  /** Where `before` begins. */
  at: number;
  before: string;
  removed: string;
  added: string;
  after: string;
}

/** In characters. They find the place again when the text has changed elsewhere. */
const aroundLength = 200;

/** How much of that must still be there, at best and at least. */
const aroundLengths = [aroundLength, 50, 12];

export function findTextChange(from: string, to: string): TextChange {
  const shorter = Math.min(from.length, to.length);
  let start = 0;
  while (start < shorter && from[start] === to[start]) start++;
  let rest = 0;
  while (rest < shorter - start && from.at(-1 - rest) === to.at(-1 - rest)) rest++;
  const end = from.length - rest;
  const at = Math.max(0, start - aroundLength);
  return {
    at,
    before: from.slice(at, start),
    removed: from.slice(start, end),
    added: to.slice(start, to.length - rest),
    after: from.slice(end, end + aroundLength),
  };
}

/** Returns the text as it is where it holds the change already, and where the place is gone or not the only one. */
export function changeText(text: string, { removed, added, ...change }: TextChange): string {
  for (const length of aroundLengths) {
    const before = change.before.slice(-length);
    const after = change.after.slice(0, length);
    // At an end of the text, the place is also found once the change is there.
    if (added.length > removed.length && text.includes(before + added + after)) return text;
    const place = before + removed + after;
    const at = change.at + change.before.length - before.length;
    const found = text.startsWith(place, at) ? at : text.indexOf(place);
    if (found === -1) continue;
    if (found !== at && text.includes(place, found + 1)) return text;
    const start = found + before.length;
    return text.slice(0, start) + added + text.slice(start + removed.length);
  }
  return text;
}
