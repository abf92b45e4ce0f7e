import type {
  TestCaseListing,
  TestIsolation,
  TestRunResult,
  TestSpecListing,
} from "#bridge/contracts/tests.ts";
import {
  byLine,
  summarizeTestFile,
  type TestCaseResult,
  type TestFileResult,
  type TestStatus,
} from "#bridge/shared/test-results.ts";
import { fileNameOf } from "#ui/shared/file-names.ts";

export type TestDisplayStatus = TestStatus | "partial" | "running" | "not-run";

/** "partial": every test that was run has passed, and some were not run. */
export type ShownFileResult = Omit<TestFileResult, "status"> & { status: TestStatus | "partial" };

/** What a window knows of one app's test runs. */
export interface TestPanelRunState {
  phase: "idle" | "setup" | "running";
  /** By spec path; kept from one run to the next. */
  results: ReadonlyMap<string, ShownFileResult>;
  /** The tests that the current run covers; every test of a file without `runningLines`. */
  runningFiles: readonly string[];
  runningLines?: readonly number[] | undefined;
  runError?: string | undefined;
  isolation?: TestIsolation | undefined;
  /** Identifies the current or last run. */
  run?: TestRun;
}

export interface TestRun {
  testFile?: string | undefined;
  testLine?: number | undefined;
  grep?: string | undefined;
}

export const idleRunState: TestPanelRunState = {
  phase: "idle",
  results: new Map(),
  runningFiles: [],
};

type Specs = readonly TestSpecListing[];

export const isPartialRun = ({ testFile, testLine, grep }: TestRun) =>
  Boolean(testFile && (testLine || grep));

export function beginTestRun(
  state: TestPanelRunState,
  specs: Specs,
  run: TestRun,
): TestPanelRunState {
  const runningFiles = run.testFile ? [run.testFile] : specs.map(({ file }) => file);
  const keepsResult = (file: string) =>
    isPartialRun(run) || (run.testFile !== undefined && run.testFile !== file);
  const results = new Map([...state.results].filter(([file]) => keepsResult(file)));
  return { phase: "setup", results, runningFiles, runningLines: selectedLines(specs, run), run };
}

function selectedLines(specs: Specs, { testFile, testLine, grep }: TestRun): number[] | undefined {
  if (testLine) return [testLine];
  if (!grep) return undefined;
  try {
    const pattern = new RegExp(grep, "i");
    const matching = testsOf(specs, testFile).filter(({ title }) => pattern.test(title));
    return matching.length > 0 ? matching.map(({ line }) => line) : undefined;
  } catch {
    return undefined;
  }
}

/** Changes nothing when another run has begun since `run`. */
export function finishTestRun(
  state: TestPanelRunState,
  specs: Specs,
  run: TestRun,
  { results: incoming = [], infraError, isolation }: Partial<TestRunResult>,
): TestPanelRunState {
  if (state.run !== run) return state;
  const results = new Map(state.results);
  for (const result of incoming) {
    const file = resolveResultFile(result.file, specs);
    const merged = isPartialRun(run)
      ? mergePartialFileResult(testsOf(specs, file), results.get(file), result)
      : result;
    results.set(file, { ...merged, file });
  }
  return { ...idleRunState, results, runError: infraError?.message, isolation, run };
}

const testsOf = (specs: Specs, file: string | undefined) =>
  specs.find((spec) => spec.file === file)?.tests ?? [];

/** A configuration of the user's own may report paths from another folder. */
function resolveResultFile(reported: string, specs: Specs): string {
  const path = reported.replaceAll("\\", "/");
  const rules = [
    (file: string) => file === path,
    (file: string) => file.endsWith(`/${path}`) || path.endsWith(`/${file}`),
    (file: string) => fileNameOf(file) === fileNameOf(path),
  ];
  const files = specs.map(({ file }) => file);
  return rules.map((rule) => files.filter(rule)).find(({ length }) => length === 1)?.[0] ?? path;
}

type TestIdentity = Pick<TestCaseResult, "title" | "line">;

const isOnlyOneIn = (tests: readonly TestIdentity[], { title }: TestIdentity) =>
  tests.filter((test) => test.title === title).length === 1;

/**
 * An edit above a test moves it to the line of another one, so its title counts. Several of one title
 * have only their lines, and so have those whose title the spec composes.
 */
function isResultOf(test: TestIdentity, result: TestIdentity, listed: readonly TestIdentity[]) {
  const hasLines = test.line !== undefined && result.line !== undefined;
  return hasLines && !isOnlyOneIn(listed, result)
    ? test.line === result.line
    : test.title === result.title;
}

/** A loop makes several tests of one line. The row of that line shows the one that failed. */
export function findTestResult(
  result: ShownFileResult | undefined,
  test: TestIdentity,
  listed: readonly TestCaseListing[],
) {
  const same = result?.tests?.filter((other) => isResultOf(test, other, listed)) ?? [];
  const find = (wanted: TestStatus) => same.find(({ status }) => status === wanted);
  return find("failed") ?? find("inconclusive") ?? same[0];
}

function mergePartialFileResult(
  listed: readonly TestCaseListing[],
  previous: ShownFileResult | undefined,
  incoming: TestFileResult,
): ShownFileResult {
  const { tests: fresh = [] } = incoming;
  const earlier = previous?.tests ?? [];
  // A test that has moved to another line is recognised by its title.
  const isReplaced = (old: TestCaseResult) =>
    fresh.some((test) => isResultOf(test, old, listed)) ||
    (isOnlyOneIn(earlier, old) && isOnlyOneIn(fresh, old));
  const tests = [...earlier.filter((old) => !isReplaced(old)), ...fresh].toSorted(byLine);

  const merged = tests.length > 0 ? summarizeTestFile(incoming.file, tests) : incoming;
  const isCovered =
    tests.length > 0
      ? listed.every((test) => findTestResult(merged, test, listed))
      : listed.length <= 1;
  return merged.status === "passed" && !isCovered ? { ...merged, status: "partial" } : merged;
}

export function fileStatus(state: TestPanelRunState, file: string): TestDisplayStatus {
  if (state.runningFiles.includes(file)) return "running";
  return state.results.get(file)?.status ?? "not-run";
}

export function testStatus(
  state: TestPanelRunState,
  { file, tests }: TestSpecListing,
  test: TestCaseListing,
): TestDisplayStatus {
  if (state.runningFiles.includes(file) && (state.runningLines?.includes(test.line) ?? true))
    return "running";
  return findTestResult(state.results.get(file), test, tests)?.status ?? "not-run";
}
