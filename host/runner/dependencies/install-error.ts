/*
 * Turns what a failed install has thrown into an error fit to be shown. The command's output is
 * stripped of noise, and what remains becomes the details, below the packages that were done
 * before. One of its lines becomes the summary. Without any such output, the error's own message
 * takes its place.
 */
import { errorMessage } from "#bridge/shared/errors.ts";
import { commandFailureOutput } from "../processes/run-command-for-output.ts";

/**
 * Tested on trimmed lines, so `^` also meets what was indented. The last pattern drops npm's lines
 * that begin with a path.
 */
const noiseLines = [
  /^progress:/i,
  /^packages:\s*[+-]?\d/i,
  /^npm (?:notice|warn)\b/i,
  /^npm err(?:!|or)\s*(?:a complete log of this run can be found in:|this is probably not a problem with npm\.)/i,
  /^npm err(?:!|or)\s*(?:[a-z]:\\|\/)/i,
];

/** npm says it in its first sentence, below a code, and goes on with advice. */
const npmReason = /^npm err(?:!|or)\s+(?!(?:code|errno|syscall|path|type|dest)\b)\S/i;

/** Not what pnpm says to explain an error. */
const errorLines = [
  /^(?!\(|this error happened while ).*(?:\b(?:blocked|failed|error|denied|timed out|timeout|etimedout|err_pnpm_\w+)\b|npm err!)/i,
  /\bE[A-Z][A-Z\d_]{2,}\b/,
];

/** An install that stopped, with what had succeeded before and the output worth reading. */
export class ExecuteAddDependencyError extends Error {
  override readonly name = "ExecuteAddDependencyError";
  readonly originalError: unknown;
  readonly warningMessages: string[];
  readonly completedPackages: string[];
  readonly installResults: string;
  readonly displayDetails: string;
  /** The one line that best tells what went wrong. */
  readonly displaySummary: string;

  constructor({
    error,
    warningMessages = [],
    completedPackages = [],
    installResults = "",
  }: {
    error: unknown;
    warningMessages?: string[];
    completedPackages?: string[];
    installResults?: string;
  }) {
    super(errorMessage(error));
    this.originalError = error;
    this.warningMessages = warningMessages;
    this.completedPackages = completedPackages;
    this.installResults = installResults;

    // `||` rather than `??`, since output that was nothing but noise joins to an empty string.
    const detail = meaningfulLines(commandFailureOutput(error) ?? "").join("\n") || this.message;
    const completed = `Installed or updated ${completedPackages.join(", ")} before a later dependency command failed.`;
    const before = completedPackages.length > 0 ? [completed, installResults] : [];
    this.displayDetails = [...before, detail].filter(Boolean).join("\n\n");

    // Of `npm error code ERESOLVE` and `npm error ERESOLVE unable to resolve dependency tree`,
    // `npmReason` passes over the first and takes the second.
    const lines = meaningfulLines(detail);
    this.displaySummary =
      lines.find((line) => npmReason.test(line)) ??
      lines.findLast(matchesAny(errorLines)) ??
      lines.at(-1) ??
      this.message;
  }
}

function meaningfulLines(output: string): string[] {
  const isNoise = matchesAny(noiseLines);
  return output
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "" && !isNoise(line));
}

/**
 * The patterns must do without the `g` flag: with it, `test` would start from its last match and
 * miss lines.
 */
function matchesAny(patterns: RegExp[]): (line: string) => boolean {
  return (line) => patterns.some((pattern) => pattern.test(line));
}
