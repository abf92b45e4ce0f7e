import { likeness, wordsOf } from "./align-lines.ts";

/** Less is another clause, which must not get the notes and names of one that was deleted. */
const leastLikeness = 0.8;
const leastWords = 2;
const maxPairs = 40_000;

/** A clause is known by its words, whatever its number and amounts are now. */
const lettersOf = (text: string) => wordsOf(text.replaceAll(/\d+/g, " "));

/**
 * For each text the place of the old one that it is, wherever that stood, and also with another amount; undefined for
 * a new one. `own` has the places that they have come from, which count among equals.
 */
export function pairClauses(
  texts: readonly string[],
  old: readonly string[],
  own: readonly (number | undefined)[] = [],
): (number | undefined)[] {
  const free = Map.groupBy(old.keys(), (at) => old[at]);
  const places = texts.map((text) => free.get(text)?.shift());
  const taken = new Set(places);
  const open = [...texts.keys()].filter((index) => places[index] === undefined);
  const rest = [...old.keys()].filter((at) => !taken.has(at));
  if (open.length * rest.length > maxPairs) return places;

  const oldWords = rest.map((at) => ({ at, words: lettersOf(old[at]!) }));
  const pairs = open
    .map((index) => ({ index, words: lettersOf(texts[index]!) }))
    .filter(({ words }) => words.size >= leastWords)
    .flatMap(({ index, words }) =>
      oldWords.map((each) => ({
        index,
        at: each.at,
        value: likeness(words, each.words),
        isOwn: own[index] === each.at,
      })),
    )
    .filter(({ value }) => value >= leastLikeness)
    .toSorted((a, b) => b.value - a.value || Number(b.isOwn) - Number(a.isOwn));
  for (const { index, at } of pairs) {
    if (places[index] !== undefined || taken.has(at)) continue;
    places[index] = at;
    taken.add(at);
  }
  return places;
}
