import {
  type AnswerStep,
  type CallStep,
  pairCalls,
  type ResultStep,
  toFileKey,
} from "./answer-steps.ts";

/**
 * The calls that read or wrote a text of a file of which a later call holds a newer one. The newest
 * text stays, with the edits since. What a tool has written that the reader lacks is told in words, and
 * so leaves him no text of the file.
 */
export function findOutdatedTexts(
  answers: readonly (readonly AnswerStep[])[],
  { hasTool }: { hasTool(name: string): boolean },
): Set<CallStep> {
  const outdated = new Set<CallStep>();
  const renewed = new Set<string>();
  for (const steps of answers.toReversed()) {
    const resultOf = pairCalls(steps);
    for (const step of steps.toReversed()) {
      const result = step.type === "call" && resultOf.get(step);
      if (!result) continue;
      const { tool, input } = step;
      const path = toFileKey(input.file_path ?? input.filename);
      const holdsText = toolsWithText.has(tool);
      if (holdsText && renewed.has(path)) outdated.add(step);
      else if (hidesText(result)) continue;
      else if (tool === "rename_file" && renewed.has(toFileKey(input.to)))
        renewed.add(toFileKey(input.from));
      else if (tool === "delete_file" || (holdsText && (isWhole(step, result) || !hasTool(tool))))
        renewed.add(path);
    }
  }
  return outdated;
}

const givesText = /^(?:read|write|create)_/;
const takesAlong = new Set(["rename_file", "copy_file"]);

/** The keys of the files of which the answers still hold a text, and not only changes. */
export function findShownFiles(answers: readonly (readonly AnswerStep[])[]): Set<string> {
  const shown = new Set<string>();
  for (const [{ tool, input }, result] of answers.flatMap((steps) => [...pairCalls(steps)])) {
    if (hidesText(result)) continue;
    if (givesText.test(tool)) shown.add(toFileKey(input.file_path ?? input.filename));
    if (takesAlong.has(tool) && shown.has(toFileKey(input.from))) shown.add(toFileKey(input.to));
  }
  return shown;
}

/** In the refusal to replace a file that a model has not seen. Its whole text follows. */
export const SHOWN_INSTEAD = "This is it. Keep what is still needed:\n";

const hidesText = ({ failure, output }: ResultStep) => failure && !output.includes(SHOWN_INSTEAD);

const readingTools = new Set(["read_file", "read_office_file"]);
const toolsWithText = new Set([...readingTools, "write_file", "search_replace"]);

const isWhole = ({ tool, input }: CallStep, { output }: ResultStep) =>
  tool === "write_file" ||
  (readingTools.has(tool) &&
    !input.start_line_one_indexed &&
    !input.end_line_one_indexed_inclusive &&
    // Says so at its end.
    !/with start_line_one_indexed \d+\.\]$/.test(output));
