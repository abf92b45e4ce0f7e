import type { ProblemReport } from "#bridge/contracts/misc.ts";

export function buildProblemFixPrompt({ problems }: Pick<ProblemReport, "problems">): string {
  if (problems.length === 0) return "No TypeScript problems detected.";
  const items = problems.map(({ file, line, column, message, code, snippet }, index) => {
    const block = snippet ? `\`\`\`\n${snippet}\n\`\`\`\n` : "";
    return `${index + 1}. ${file}:${line}:${column} - ${message} (TS${code})\n${block}\n`;
  });
  const errors = problems.length === 1 ? "error" : "errors";
  return `Fix these ${problems.length} TypeScript compile-time ${errors}:\n\n${items.join("")}\nPlease fix all errors in a concise way.`;
}
