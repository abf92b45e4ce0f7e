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
 * Where "See 1" and "See 2" have become "See 2" and "See 3", none was moved: the first would get the notes and names of
 * the second. Where they have taken each other's places, they were.
 */
function keepRenumbered(
  places: readonly (number | undefined)[],
  texts: readonly string[],
  old: readonly string[],
  own: NonNullable<Surroundings["own"]>,
): (number | undefined)[] {
  const owners = new Map(own.map((place, index) => [place, index]));
  const hasChangedPlaces = (index: number) => {
    let at: number | undefined = index;
    for (const _ of places) {
      const place: number | undefined = places[at];
      at = place === undefined ? undefined : owners.get(place);
      if (at === undefined || at === index) break;
    }
    return at === index;
  };
  const taken = new Set(places);
  const stayed = new Set(
    own.filter((place, index) => {
      const text = old[place ?? -1];
      return (
        text !== undefined &&
        (places[index] !== undefined || taken.has(place)) &&
        withoutNumbers(text) === withoutNumbers(texts[index]!) &&
        !hasChangedPlaces(index)
      );
    }),
  );
  return places.map((place, index) =>
    stayed.has(own[index] ?? -1) ? own[index] : stayed.has(place) ? undefined : place,
  );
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
  const same = texts.map((text) => free.get(text)?.shift());
  const places = keepRenumbered(same, texts, old, own);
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
