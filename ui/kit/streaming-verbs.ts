const scrambleAlphabet = "abcdefghijklmnopqrstuvwxyz";
const revealEveryMs = 60;
const shuffleEveryMs = 30;

/** One frame of the change from `previous` to `verb`, which is revealed letter by letter. */
export function scrambleVerb(verb: string, previous: string, elapsedMs: number): string {
  const revealed = Math.floor(elapsedMs / revealEveryMs);
  return Array.from({ length: Math.max(verb.length, previous.length) }, (_, at) =>
    at < revealed
      ? verb.charAt(at)
      : scrambleAlphabet.charAt((elapsedMs / shuffleEveryMs + at) % scrambleAlphabet.length),
  ).join("");
}
