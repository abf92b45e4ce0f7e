import { anyCase, findAnyCase } from "#bridge/shared/any-case.ts";

export interface SearchEntry {
  id: number;
  title: string;
  /** What else was found of it, such as a message. */
  content?: string | null;
}

export interface Match {
  id: number;
  title: string;
  snippet: Snippet | null;
}

export interface Snippet {
  before: string;
  match: string;
  after: string;
  /** All of it, or the beginning of a content without a match. */
  text: string;
}

const reach = 50;
const contentScore = 50;

/** The entries that hold what was typed, the best first; all of them while nothing is typed. */
export function findMatches(entries: readonly SearchEntry[], typed: string): Match[] {
  const wanted = anyCase(typed.trim());
  if (wanted === "") return entries.map(({ id, title }) => ({ id, title, snippet: null }));
  return entries
    .map(({ id, title, content }) => {
      const snippet = content ? snippetAround(content, wanted) : null;
      return { id, title, snippet, score: rateMatch(title, snippet?.text ?? "", wanted) };
    })
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score);
}

/** The earlier the match, the better; one far behind in a long title still counts. */
function rateMatch(title: string, content: string, wanted: string): number {
  const position = anyCase(`${title} ${content}`).indexOf(wanted);
  if (position === -1) return 0;
  const isInContent = anyCase(content).includes(wanted);
  return Math.max(100 - position, isInContent ? contentScore : 1);
}

/** Cuts a content around the first place of a text, in capitals or not. */
export function snippetAround(content: string, wanted: string): Snippet {
  const found = findAnyCase(content, wanted);
  if (!found) {
    const text = content.length > 2 * reach ? `${content.slice(0, 2 * reach)}…` : content;
    return { before: "", match: "", after: "", text };
  }
  const { start, end } = found;
  const match = content.slice(start, end);
  const from = Math.max(0, start - reach);
  const before = `${from > 0 ? "…" : ""}${content.slice(from, start)}`;
  const after = `${content.slice(end, end + reach)}${end + reach < content.length ? "…" : ""}`;
  return { before, match, after, text: before + match + after };
}
