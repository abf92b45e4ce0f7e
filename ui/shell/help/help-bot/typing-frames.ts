/**
 * Turns a list of phrases into an endless series of frames for a typewriter effect. The generator
 * keeps no clock: the caller waits for the ms of one frame before it asks for the next. Characters
 * are grapheme clusters, so an emoji made of several code points comes and goes whole.
 */
const startMs = 100;
const letterMs = { min: 30, max: 80 };
const hesitation = { chance: 0.15, ms: 300 };
const readMs = 1500;
const deleteMs = 30;
const pauseMs = 500;

export interface TypingFrame {
  characters: string[];
  /** How long they stand before the next frame. */
  ms: number;
}

const charactersOf = (text: string) =>
  Array.from(new Intl.Segmenter("en").segment(text), ({ segment }) => segment);

/** Types one phrase after the other and takes it back again, without end. */
export function* typingFrames(
  phrases: readonly string[],
  random: () => number = Math.random,
): Generator<TypingFrame> {
  let ms = startMs;
  for (let turn = 0; ; turn++) {
    // The turn wraps round the list; with an empty list the index is NaN and the phrase falls back
    // to an empty text.
    const characters = charactersOf(phrases[turn % phrases.length] ?? "");
    yield { characters: [], ms };
    for (let length = 1; length < characters.length; length++)
      yield { characters: characters.slice(0, length), ms: typingDelay(random) };
    yield { characters, ms: readMs };
    for (let length = characters.length - 1; length > 0; length--)
      yield { characters: characters.slice(0, length), ms: deleteMs };
    ms = pauseMs;
  }
}

function typingDelay(random: () => number): number {
  if (random() < hesitation.chance) return hesitation.ms;
  // A random value of 0.5 is no hesitation and gives 30 + 0.5 * 50 = 55 ms; one below 0.15 has
  // already returned 300 ms.
  return letterMs.min + random() * (letterMs.max - letterMs.min);
}
