import { likeness, type Words, wordsOf } from "./align-lines.ts";

/** Less is another clause, which must not get the notes and names of one that was deleted. */
const leastLikeness = 0.8;
/** So many pairs are compared, which takes a moment; in a longer text only the same words count. */
const maxPairs = 500_000;

interface Clause {
  words: Words;
  /** A clause is known by these, whatever its number and amounts are now. */
  letters: Words;
}

const withoutNumbers = (text: string) => text.replaceAll(/\d+(?:\.\d+)*/g, " ");

const read = (text: string): Clause => ({
  words: wordsOf(text),
  letters: wordsOf(withoutNumbers(text)),
});

/** Numbers tell only clauses apart that are the same otherwise, such as the rents of several flats. */
const closeness = (a: Clause, b: Clause) =>
  likeness(a.letters, b.letters) + likeness(a.words, b.words) / 1000;

interface Surroundings {
  /** The places that the texts have come from, which count among equals. */
  own?: readonly (number | undefined)[];
  /** The texts that have stayed. What is as near to one of them is its copy, and not the old text. */
  kept: readonly string[];
}

/**
 * Where "See 1" and "See 2" have become "See 2" and "See 3", none was moved: the first would get the reference of the
 * second. Where all old texts are still there, they have changed places.
 */
function keepRenumbered(
  places: (number | undefined)[],
  texts: readonly string[],
  old: readonly string[],
  own: NonNullable<Surroundings["own"]>,
): void {
  const holders = new Map(places.map((place, index) => [place, index]));
  const owners = new Map(own.map((place, index) => [place, index]));
  for (const start of texts.keys())
    for (let index: number | undefined = start; index !== undefined;) {
      const [place, former]: (number | undefined)[] = [places[index], own[index]];
      const text = old[former ?? -1];
      if (place === undefined || text === undefined || holders.has(former)) break;
      if (withoutNumbers(text) !== withoutNumbers(texts[index]!)) break;
      places[index] = former;
      holders.delete(place);
      holders.set(former, index);
      index = owners.get(place);
    }
}

/**
 * For each text the place of the old one that it is, wherever that stood, and also with another amount; undefined for
 * a new one.
 */
export function pairClauses(
  texts: readonly string[],
  old: readonly string[],
  { own = [], kept }: Surroundings,
): (number | undefined)[] {
  const free = Map.groupBy(old.keys(), (at) => old[at]);
  const places = texts.map((text) => free.get(text)?.shift());
  keepRenumbered(places, texts, old, own);
  const taken = new Set(places);
  const open = [...texts.keys()].filter((index) => places[index] === undefined);
  const rest = [...old.keys()].filter((at) => !taken.has(at));
  if (rest.length === 0 || open.length * (rest.length + kept.length) > maxPairs) return places;

  const oldClauses = rest.map((at) => ({ at, clause: read(old[at]!) }));
  let keptClauses: Clause[] | undefined;
  const pairs = open.flatMap((index) => {
    const clause = read(texts[index]!);
    const near = oldClauses
      .map((each) => ({
        index,
        at: each.at,
        value: closeness(clause, each.clause),
        isOwn: own[index] === each.at,
      }))
      .filter(({ value }) => value >= leastLikeness);
    if (near.every(({ isOwn }) => isOwn)) return near;
    keptClauses ??= kept.map(read);
    const copied = keptClauses.reduce((most, each) => Math.max(most, closeness(clause, each)), 0);
    // Of two that are as near, nobody knows which it is, and each may have other references.
    const alike = Map.groupBy(near, ({ value }) => value);
    return near.filter(
      ({ value, isOwn }) => isOwn || (value > copied && alike.get(value)!.length === 1),
    );
  });
  for (const { index, at } of pairs.toSorted(
    (a, b) => b.value - a.value || Number(b.isOwn) - Number(a.isOwn),
  )) {
    if (places[index] !== undefined || taken.has(at)) continue;
    places[index] = at;
    taken.add(at);
  }
  return places;
}
