import type { ProblemReport } from "#bridge/contracts/misc.ts";
import { fitLines } from "#bridge/shared/fit-lines.ts";

/** A project whose packages are missing has thousands, which have one cause and would fill the chat. */
const maxLength = 40_000;

// Not translated: the model reads it.
export function describeProblems(problems: ProblemReport["problems"]) {
  const items = problems.map(({ file, line, column, message, code, snippet }, index) => {
    const place = `${file}:${line}:${column}`;
    return `${index + 1}. ${place} - ${message} (TS${code})${snippet ? `\n${snippet}` : ""}\n`;
  });
  const errors = problems.length === 1 ? "error" : "errors";
  const describeRest = (shown: number) =>
    `[${items.length - shown} more errors. Mend these first, then check again.]`;
  return {
    prompt: `Fix these ${problems.length} TypeScript compile-time ${errors} in a concise way:`,
    log: fitLines(items, maxLength, describeRest).trimEnd(),
  };
}
