import type { ProblemReport } from "#bridge/contracts/misc.ts";

// Not translated: the model reads it.
export function describeProblems(problems: ProblemReport["problems"]) {
  const items = problems.map(({ file, line, column, message, code, snippet }, index) => {
    const place = `${file}:${line}:${column}`;
    return `${index + 1}. ${place} - ${message} (TS${code})${snippet ? `\n${snippet}` : ""}`;
  });
  const errors = problems.length === 1 ? "error" : "errors";
  return {
    prompt: `Fix these ${problems.length} TypeScript compile-time ${errors} in a concise way:`,
    log: items.join("\n\n"),
  };
}
