import { relative, resolve } from "node:path";
import {
  byLine,
  summarizeTestFile,
  type TestCaseResult,
  type TestFileResult,
  type TestStatus,
} from "#bridge/shared/test-results.ts";
import { stripAnsiSequences } from "#host/runner/processes/terminal-output.ts";

/** Stands for a file in the result that holds the errors of the runner itself. */
export const runnerErrorFile = "__playwright_runner__";

/** What is read of Playwright's JSON report. */
export interface PlaywrightReport {
  /** The paths in the report are relative to `rootDir`. */
  config?: { rootDir?: string };
  suites?: Suite[];
  errors?: ReportedError[];
}

interface Suite {
  file?: string;
  specs?: Spec[];
  suites?: Suite[];
}

/** One test in the source; it runs once for each project of the configuration. */
interface Spec {
  title?: string;
  line?: number;
  file?: string;
  tests?: { status?: string; results?: Attempt[] }[];
}

interface Attempt {
  status?: string;
  duration?: number;
  error?: ReportedError;
  errors?: ReportedError[];
  attachments?: { name?: string; path?: string }[];
}

interface ReportedError {
  message?: string;
}

export function parsePlaywrightReport(report: PlaywrightReport, appPath: string): TestFileResult[] {
  const root = resolve(appPath, report.config?.rootDir ?? "");
  const testsByFile = new Map<string, TestCaseResult[]>();
  for (const spec of collectSpecs(report.suites)) {
    const test = summarizePlaywrightTest(spec);
    if (!spec.file || !test) continue;
    const file = relative(appPath, resolve(root, spec.file)).replaceAll("\\", "/");
    testsByFile.set(file, [...(testsByFile.get(file) ?? []), test]);
  }
  const error = joinMessages(report.errors);
  if (error) {
    const title = "Playwright runner error";
    testsByFile.set(runnerErrorFile, [{ title, status: "inconclusive", error }]);
  }
  return Array.from(testsByFile, ([file, tests]) =>
    summarizeTestFile(file, tests.toSorted(byLine)),
  ).toSorted((a, b) => a.file.localeCompare(b.file));
}

function collectSpecs(suites: Suite[] = [], parentFile?: string): Spec[] {
  return suites.flatMap(({ file = parentFile, specs = [], suites: nested }) => [
    ...specs.map((spec) => ({ file, ...spec })),
    ...collectSpecs(nested, file),
  ]);
}

interface Outcome extends Pick<TestCaseResult, "durationMs" | "error" | "screenshotPath"> {
  status: TestStatus | "skipped";
}

function summarizePlaywrightTest({ title, line, tests = [] }: Spec): TestCaseResult | undefined {
  const outcomes = tests.flatMap(({ status, results }) => {
    const last = results?.at(-1);
    return last ? { ...outcomeOf(last, status), durationMs: last.duration } : [];
  });
  if (outcomes.length === 0) return undefined;
  const some = (status: Outcome["status"]) => outcomes.some((each) => each.status === status);
  const provesNothing = some("inconclusive") || !some("passed");
  return {
    title: title || "(unnamed test)",
    line,
    status: some("failed") ? "failed" : provesNothing ? "inconclusive" : "passed",
    durationMs: outcomes.reduce((sum, { durationMs = 0 }) => sum + durationMs, 0) || undefined,
    error: outcomes.find(({ error }) => error)?.error,
    screenshotPath: outcomes.find(({ screenshotPath }) => screenshotPath)?.screenshotPath,
  };
}

function outcomeOf(attempt: Attempt, verdict: string | undefined): Outcome {
  if (verdict === "expected" || verdict === "flaky") return { status: "passed" };
  if (attempt.status === "skipped") return { status: "skipped" };
  if (attempt.status === "passed" && verdict !== "unexpected") return { status: "passed" };

  // After a time-out, only the later errors say which step was waiting.
  const error = joinMessages(attempt.errors) ?? joinMessages([attempt.error ?? {}]);
  const screenshotPath = attempt.attachments?.find(({ name }) => name === "screenshot")?.path;
  if (attempt.status === "passed") {
    const unexpectedPass =
      "Playwright marked this test as unexpected (for example, a test.fail() expectation passed).";
    return { status: "failed", error: error ?? unexpectedPass, screenshotPath };
  }
  const wasCutShort = attempt.status === "timedOut" || attempt.status === "interrupted";
  const isInfra = wasCutShort || classifyPlaywrightError(error) === "infra";
  return { status: isInfra ? "inconclusive" : "failed", error, screenshotPath };
}

function joinMessages(errors: ReportedError[] = []): string | undefined {
  const messages = errors.flatMap(({ message }) => message || []);
  return stripAnsiSequences(messages.join("\n")) || undefined;
}

const infraPhrases = [
  "timed out",
  "waiting for",
  "strict mode violation",
  "no element",
  "not found",
  "target closed",
  "target page, context or browser has been closed",
  "net::err",
  "econnrefused",
  "err_connection_refused",
  "navigation",
  "browsertype.launch",
  "executable doesn't exist",
  "please run the following command to download",
];

/** "infra": the test never got as far as judging the app. */
function classifyPlaywrightError(error = ""): "infra" | "assertion" {
  // The quoted source says nothing of why a test failed, and the call log of every failed `expect` is
  // "waiting for" its element. Among the texts of the page, an `expect` names another cause on a line of
  // its own. What it finds missing, the app doesn't show.
  const [message = ""] = error.split(/^\s*>? *\d+ \|/m);
  const [head = ""] = message.split("Call log:");
  const cause = head.includes("expect(")
    ? (/\nError: (?!element\(s\) not found)(.*)/.exec(head)?.[1] ?? "")
    : message;
  return infraPhrases.some((phrase) => cause.toLowerCase().includes(phrase))
    ? "infra"
    : "assertion";
}
