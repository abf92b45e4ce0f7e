import { readAnswerSteps } from "#host/chat/history/answer-steps.ts";

/** For the prompt. A task is done unless its run says otherwise. */
export const failureContract =
  "The user does not watch this run. If you could not do all of it, end your answer with a line of its own: 'THIS TASK FAILED: <reason>'. The user reads the reason beside the task. To find nothing that needs doing is no failure.";

/**
 * A report may tell of other failures, and a new try of the last one: "This task failed yesterday." Some models write
 * the words as a heading.
 */
const failureLine =
  /^[^\p{L}\p{N}\n]*(?:THIS TASK FAILED|This [Tt]ask [Ff]ailed(?=[*_`']*[:：]))[*_`']*[\s*_.:：,，–—-]*(.*?)[\s*_']*$/mu;

/** What the run has said before its last call of a tool, it may have mended since. */
export function findReportedFailure(answer: string): string | undefined {
  const words = readAnswerSteps(answer).findLast(({ type }) => type === "text");
  const [, reason] = failureLine.exec(words?.type === "text" ? words.text : "") ?? [];
  return reason === "" ? "The agent gave no reason." : reason;
}
