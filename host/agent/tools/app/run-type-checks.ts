/*
 * Type-checks the app's folder and tells the model what is wrong, split by whether a file was
 * modified since the turn began. A check without problems returns a sentence. Problems are thrown
 * as a ToolFailure that holds the report, and a check that could not be made is thrown as skipped,
 * with the reason.
 */
import { stat } from "node:fs/promises";
import { resolve } from "node:path";
import { z } from "zod";
import type { ProblemReport } from "#bridge/contracts/misc.ts";
import { countOf } from "#bridge/shared/count-of.ts";
import { fitLines } from "#bridge/shared/fit-lines.ts";
import { defineTool, skipped, type ToolCall, ToolFailure } from "../../tool-set/tool.ts";
import {
  typeCheckFailureKind,
  typeCheckUnavailableMessage,
} from "../../type-checks/preconditions.ts";
import { checkTypesOfApp } from "../../type-checks/run-type-check.ts";

type Problem = ProblemReport["problems"][number];

export const runTypeChecksTool = defineTool({
  name: "run_type_checks",
  effect: "reads",
  isEssential: true,
  needsCode: true,
  offeredTo: ["main", "tester", "editor"],
  summary: "Run TypeScript type checking on the project and report errors.",
  description:
    "Run TypeScript type checking on the project. Errors in files that have not changed since you began are listed apart.",
  input: z.object({}),
  failure: () => "Error running type checks",
  run: (_input, call) =>
    call.inFolder(async (appPath) => {
      try {
        const { appId, abortSignal: signal } = call;
        const report = await checkTypesOfApp({ appId, appPath, signal });
        // Having no problems does not mean that all was checked, so files that the checker could
        // not read are named in the same answer.
        if (report.problems.length === 0) return `No type errors.${describeUnread(report)}`;
        throw new ToolFailure(await formatReport(report, appPath, call));
      } catch (error) {
        // The ToolFailure thrown above lands here too. Whatever has no kind is thrown on
        // unchanged, so a report must never be given one.
        const kind = typeCheckFailureKind(error);
        if (!kind) throw error;
        throw skipped(await typeCheckUnavailableMessage({ kind, appPath }));
      }
    }),
});

const describeUnread = ({ unread = [] }: ProblemReport) =>
  unread
    .map(({ files, checker }) => ` Files of ${files} were not checked: only ${checker} reads them.`)
    .join("");

async function formatReport(
  { problems, outcome }: ProblemReport,
  appPath: string,
  { startedAt, maxLength }: ToolCall,
): Promise<string> {
  // One file often has many problems; the set asks the disk for its time once.
  const files = new Set(problems.map(({ file }) => file));
  const changed = new Set<string>();
  for (const file of files)
    if (await hasChangedSince(startedAt, resolve(appPath, file))) changed.add(file);

  const isNew = ({ file }: Problem) => changed.has(file);
  const lines = [
    ...(outcome === "incomplete"
      ? ["The configuration has errors, so the code may not have been checked."]
      : []),
    ...section("in files that changed since you began:", problems.filter(isNew)),
    ...section(
      "in files that have not changed since. A change elsewhere, or an earlier answer of yours, may be the cause:",
      problems.filter((problem) => !isNew(problem)),
    ),
  ];
  // Counts lines, not errors: headings and source lines are among them. With 7 lines of which 5
  // are shown, it says 2 more.
  const describeRest = (shown: number) =>
    `[${lines.length - shown} more lines. Mend these first, then check again.]`;
  return fitLines(lines, maxLength, describeRest);
}

function section(title: string, problems: Problem[]): string[] {
  return problems.length > 0
    ? [`${countOf(problems.length, "error")} ${title}`, ...problems.flatMap(formatProblem)]
    : [];
}

function formatProblem({ file, line, column, code, message, snippet }: Problem): string[] {
  // The marker points out the failing line of the snippet, and is cut off with all that follows
  // it. Without a snippet or a marked line, the problem keeps its first line alone.
  const source = snippet?.split("\n").find((text) => text.includes(" // <-- "));
  return [
    `${file}:${line}:${column} TS${code}: ${message}`,
    ...(source ? [`    ${source.replace(/ \/\/ <-- .*/, "").trim()}`] : []),
  ];
}

/** The times of files lag some milliseconds behind the clock. */
const fileTimeLagMs = 20;

async function hasChangedSince(startedAt: number, path: string): Promise<boolean> {
  // A file that is gone or can't be read counts as not changed, rather than failing the report.
  const status = await stat(path).catch(() => null);
  // With a start at 10,000, a file time of 9,985 counts as changed (10,005), and one of 9,979 does
  // not (9,999).
  return status !== null && status.mtimeMs + fileTimeLagMs >= startedAt;
}
