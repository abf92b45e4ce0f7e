/*
 * Defines the results of test cases and test files as schemas with types inferred from them, and
 * condenses the cases of one file into a file result that keeps them under `tests`.
 */
import { z } from "zod";

const testResult = {
  status: z.enum(["passed", "failed", "inconclusive"]),
  durationMs: z.number().optional(),
  error: z.string().optional(),
  screenshotPath: z.string().optional(),
};

const testCaseResultSchema = z.object({
  title: z.string(),
  line: z.number().optional(),
  ...testResult,
});
export type TestCaseResult = z.infer<typeof testCaseResultSchema>;

export const testFileResultSchema = z.object({
  file: z.string(),
  ...testResult,
  tests: z.array(testCaseResultSchema).optional(),
});
export type TestFileResult = z.infer<typeof testFileResultSchema>;

export type TestStatus = TestCaseResult["status"];

/** The worst status of a file's tests, with the first error and screenshot of those not passed. */
export function summarizeTestFile(file: string, tests: TestCaseResult[]): TestFileResult {
  const notPassed = tests.filter(({ status }) => status !== "passed");
  const hasFailed = notPassed.some(({ status }) => status === "failed");
  // No tests at all give "passed". A total of 0 ms becomes undefined, as if unmeasured. Error and
  // screenshot are looked up separately, so they may stem from different tests; empty texts are
  // passed over.
  return {
    file,
    status: hasFailed ? "failed" : notPassed.length > 0 ? "inconclusive" : "passed",
    durationMs: tests.reduce((sum, { durationMs = 0 }) => sum + durationMs, 0) || undefined,
    error: notPassed.find(({ error }) => error)?.error,
    screenshotPath: notPassed.find(({ screenshotPath }) => screenshotPath)?.screenshotPath,
    tests,
  };
}

export const byLine = (a: TestCaseResult, b: TestCaseResult) => (a.line ?? 0) - (b.line ?? 0);
