/** Whether a worker has reached what it was sent for. */
export type Verdict = { passed: true } | { passed: false; reason: string };

/** For the worker's prompt. */
export const verdictContract =
  "End your answer with a line of its own: 'VERDICT: passed', or 'VERDICT: failed, <reason>' when a check did not pass or your part is not done. A failure stops the mission and shows the reason to the user.";

const verdictRequest =
  "Your answer has no verdict. Reply with one line: 'VERDICT: passed', or 'VERDICT: failed, <reason>' when a check did not pass or your part is not done.";

/**
 * Models like to set such a line in bold, as a heading or behind a tick, and write a wide colon in a Chinese
 * answer. "12 of 15 passed" is no verdict.
 */
const verdictLine =
  /^[^\p{L}\p{N}\n]*VERDICT[^\p{L}\p{N}\n]*(pass|fail)(?:ed)?(?![\p{L}\p{N}])[\s*_`',.:;，：–—-]*(.*)/gimu;

/** Undefined when the worker has not said. */
export function findVerdict(answer: string): Verdict | undefined {
  const [, word, reason = ""] = [...answer.matchAll(verdictLine)].at(-1) ?? [];
  if (!word) return undefined;
  if (word.toLowerCase() === "pass") return { passed: true };
  return { passed: false, reason: reason.replace(/[\s*_`']+$/, "") || "no reason given" };
}

/** For people, who see by the milestone's state what has become of it. */
export const withoutVerdict = (answer: string): string => answer.replace(verdictLine, "").trim();

export const askForVerdict = (answer: string): string | undefined =>
  findVerdict(answer) ? undefined : verdictRequest;
