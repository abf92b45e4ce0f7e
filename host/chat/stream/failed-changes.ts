import { pairCalls, readAnswerSteps, toFileKey } from "../history/answer-steps.ts";

/** Also of documents, plans and skills. What only reads, or runs a program, tells the model by itself. */
const changes =
  /^(?:write|create|edit|search_replace|delete|rename|copy|add_dependency|git_restore|exit_plan)/;

const maxLength = 300;

/** The calls that have failed to change something, and after which the model has not managed to. */
export function listFailedChanges(answer: string): string[] {
  const steps = readAnswerSteps(answer);
  const calls = [...pairCalls(steps)]
    .filter(([{ tool }]) => changes.test(tool))
    .map(([call, result]) => ({
      ...result,
      place: toFileKey(call.input.file_path ?? call.input.filename),
      begin: steps.indexOf(call),
      end: steps.indexOf(result),
    }));
  return calls
    .filter(
      ({ failure, place, end }) =>
        failure === "failed" &&
        !calls.some((later) => !later.failure && later.place === place && later.begin > end),
    )
    .map(({ tool, output }) => `${tool}: ${output.slice(0, maxLength).toWellFormed()}`);
}
