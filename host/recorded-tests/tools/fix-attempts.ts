import type { TestCaseResult } from "#bridge/shared/test-results.ts";

export const maxFixAttempts = 4;

/** The failed runs of each spec in one turn. The first finds the failure; each further one is a fix. */
export class FixAttempts {
  readonly #failures = new Map<string, { runs: number; signature: string }>();

  remaining(file: string): number {
    return maxFixAttempts + 1 - (this.#failures.get(file)?.runs ?? 0);
  }

  /** Returns whether the spec fails exactly as it did the last time. */
  noteFailure(file: string, failed: readonly TestCaseResult[]): { isUnchanged: boolean } {
    const previous = this.#failures.get(file);
    const signature = failed.map(signatureOf).join("\n");
    this.#failures.set(file, { runs: (previous?.runs ?? 0) + 1, signature });
    return { isUnchanged: previous?.signature === signature };
  }

  notePass(file: string): void {
    this.#failures.delete(file);
  }
}

/** The quoted source, the stack, and the retries in the call log, which depend on timing. */
const incidentalLine = /^\s*(>? *\d* \||at |\d+ × )|^\s+- (?!waiting for \w+\()/;

function signatureOf({ title, error = "" }: TestCaseResult): string {
  const lines = error.split("\n").filter((line) => !incidentalLine.test(line));
  return `${title}: ${[...new Set(lines.map((line) => line.trim()))].join(" ")}`;
}
