/*
 * Runs an app's Playwright specs against its running dev server and turns the outcome into a
 * `TestRunResult`. `runPlaywrightTests` prepares the project, removes the last JSON report, starts
 * the command and hands its exit and the new report to `interpretRun`, which decides between
 * verdicts and an `infraError`. Verdicts come only from the report; console output is streamed on,
 * and quoted only if the report yields nothing. Errors thrown while preparing or starting become
 * an `infraError`, too.
 */
import { createHash } from "node:crypto";
import { realpath } from "node:fs/promises";
import { availableParallelism } from "node:os";
import type { TestOutputEvent, TestRunResult } from "#bridge/contracts/tests.ts";
import { sendTelemetryEvent } from "#bridge/host/telemetry.ts";
import { clamp } from "#bridge/shared/clamp.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { escapeRegExp } from "#bridge/shared/escaping.ts";
import type { TestFileResult, TestStatus } from "#bridge/shared/test-results.ts";
import { loadApp } from "#host/apps/app-records.ts";
import { recordChange, wholeProject } from "#host/apps/changes/record.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectText, removeProjectEntry } from "#host/base/project-folder.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { inProject } from "#host/runner/processes/in-project.ts";
import { managedPnpmEnv } from "#host/runner/processes/managed-tools.ts";
import { runningApps } from "#host/runner/servers/running-apps.ts";
import { testRunStopped } from "../isolation/environment.ts";
import { specFolder } from "../specs/paths.ts";
import { appPathOf } from "../specs/test-files.ts";
import {
  ensurePlaywrightReady,
  playwrightCommand,
  preparation,
} from "../toolchain/ensure-ready.ts";
import { configFileName } from "../toolchain/project-files.ts";
import {
  runStreamingCommand,
  type StreamingCommandResult,
} from "../toolchain/streaming-command.ts";
import { findPagePort } from "./page-port.ts";
import { parsePlaywrightReport, type PlaywrightReport, runnerErrorFile } from "./report.ts";
import { resultsFolder } from "./screenshot.ts";

const log = createLogger("tests_handlers");

const reportFile = `${resultsFolder}/results.json`;
const maxWorkers = 8;
const maxQuotedOutput = 1500;

export const appNotRunning = "Start the app before running tests — the dev server isn't running.";

/** Which tests to run, and how. Without `testFile`, all specs. */
export interface TestSelection {
  appId: number;
  testFile?: string | undefined;
  testLine?: number | undefined;
  /** A regular expression over the titles. */
  grep?: string | undefined;
  headed?: boolean | undefined;
  parallel?: boolean | undefined;
  timeoutMs?: number | undefined;
  /** Of the turn that runs them: an undo of it takes back how they have prepared the project. */
  requestId?: string | undefined;
}

interface PlaywrightRun extends TestSelection {
  signal: AbortSignal;
  onOutput(chunk: string, phase: TestOutputEvent["phase"]): void;
  /** The credentials of the test user. */
  testEnv?: Record<string, string> | undefined;
}

/**
 * For runs that end without judging a test: `results` stays empty and the message says why.
 */
export function withoutVerdict(appId: number, message: string): TestRunResult {
  return { appId, results: [], infraError: { message } };
}

/** `testFile` must have passed `normalizeSpecPath`. */
export async function runPlaywrightTests(run: PlaywrightRun): Promise<TestRunResult> {
  const { appId, signal, onOutput } = run;
  // Playwright reports real paths.
  const appPath = await realpath(appPathOf(appId));
  // Looked up before the preparation, so an app that isn't running is refused before its project
  // is changed.
  const baseUrl = runningApps.get(appId)?.proxy?.url;
  if (!baseUrl) return withoutVerdict(appId, appNotRunning);

  try {
    const { startCommand, previewUrl } = loadApp(appId);
    const server = { startCommand, port: findPagePort(appId, previewUrl) };
    const onSetupOutput = (chunk: string) => onOutput(chunk, "setup");
    const prepare = () =>
      ensurePlaywrightReady({ appPath, server, signal, onOutput: onSetupOutput });
    const { requestId: record } = run;
    // With a request id, the preparation runs inside `recordChange` under that id; without one, it
    // runs directly and nothing is recorded here.
    const place = record && { folder: appPathOf(appId), record, command: preparation };
    const { installed } = place
      ? (await recordChange(place, wholeProject, prepare)).result
      : await prepare();
    // A run that dies before it writes a report would otherwise be judged by the previous one.
    await removeProjectEntry(appPath, reportFile);
    // In the object for `env`, later entries win: the test user's credentials replace equal names
    // from the user's environment, and neither can replace the base URL, the report's name or
    // `CI`.
    const exit = await runStreamingCommand({
      ...inProject({ ...playwrightCommand(playwrightArguments(run)), cwd: appPath }),
      env: managedPnpmEnv({
        ...userEnvironment(),
        ...run.testEnv,
        VELKRIN_STUDIO_TEST_BASE_URL: baseUrl,
        PLAYWRIGHT_JSON_OUTPUT_NAME: reportFile,
        CI: "true",
      }),
      signal,
      timeoutMs: run.timeoutMs,
      onOutput: (chunk) => onOutput(chunk, "running"),
    });
    const result = interpretRun(run, exit, await readReport(appPath));
    // Runs with an `infraError` or without any results are left out of the usage figures.
    if (!result.infraError && result.results.length > 0)
      reportUsage(run, result.results, installed);
    return result;
  } catch (error) {
    log.error(`Playwright could not be set up or started: ${errorMessage(error)}`);
    return withoutVerdict(appId, errorMessage(error));
  }
}

function playwrightArguments({ testFile, testLine, grep, headed, parallel }: TestSelection) {
  // Playwright reads its target as a regular expression.
  const file = testFile ? escapeRegExp(testFile) : `${specFolder}/`;
  // Leaves one processor free within the limits: 4 give 3 workers, 1 still gives 1, and 16 give 8.
  // The number is passed on only for a parallel run.
  const workers = clamp(availableParallelism() - 1, 1, maxWorkers);
  return [
    "test",
    "--config",
    configFileName,
    testFile && testLine ? `${file}:${testLine}` : file,
    ...(grep ? ["-g", grep] : []),
    "--reporter=list,json",
    ...(headed ? ["--headed"] : []),
    ...(parallel ? ["--fully-parallel", `--workers=${workers}`] : []),
    ...(testFile ? [`--output=${resultsFolder}/${folderOfPart(testFile, testLine ?? grep)}`] : []),
  ];
}

/**
 * Playwright empties its folder before each run. So a run of some tests has one of its own, or the
 * failures of all others would lose their screenshots.
 */
function folderOfPart(testFile: string, tests: number | string = ""): string {
  // The same file with the same line or pattern gives the same name, so a repeated run reuses its
  // folder instead of adding another.
  const hash = createHash("sha256").update(`${testFile}:${tests}`).digest("hex");
  return `part-${hash.slice(0, 8)}`;
}

/**
 * Gives undefined if there is no report, or it is empty or can't be parsed; `interpretRun` then
 * turns to the console output. An empty list means something else: the report was read but holds
 * no tests.
 */
async function readReport(appPath: string): Promise<TestFileResult[] | undefined> {
  try {
    const text = await readProjectText(appPath, reportFile);
    return text ? parsePlaywrightReport(JSON.parse(text) as PlaywrightReport, appPath) : undefined;
  } catch (error) {
    log.error(`Failed to parse Playwright report: ${errorMessage(error)}`);
    return undefined;
  }
}

/**
 * The order matters. A stopped or timed-out run may still have left a report, so both are settled
 * before any results are used. After that, results outrank the exit code, because Playwright also
 * exits with an error when tests merely fail.
 */
function interpretRun(
  { appId, testLine, timeoutMs = 0 }: TestSelection,
  exit: StreamingCommandResult,
  results: TestFileResult[] | undefined,
): TestRunResult {
  if (exit.aborted) return withoutVerdict(appId, testRunStopped);
  if (exit.timedOut) {
    return withoutVerdict(
      appId,
      `The test run exceeded the ${Math.round(timeoutMs / 60_000)}-minute limit and was stopped before it could finish.`,
    );
  }

  // The parser files the errors of the runner itself under this name, beside the real spec files.
  const runnerError = results?.find(({ file }) => file === runnerErrorFile)?.error;
  // Playwright counts an empty selection as an error. One that caused it, such as a spec that does
  // not compile, would stand before it.
  const foundNoTests = runnerError
    ? results?.length === 1 && /^(Error: )?No tests found\b/i.test(runnerError)
    : results?.length === 0 && exit.code === 0;
  // With a line, finding nothing is an error, since a certain test was asked for. Otherwise it is
  // an ordinary empty result without an `infraError`.
  if (foundNoTests) {
    const moved = `No test was found at line ${testLine} — it may have moved. Try running the whole file.`;
    return testLine ? withoutVerdict(appId, moved) : { appId, results: [] };
  }
  if (results?.length)
    return { appId, results, ...(runnerError && { infraError: { message: runnerError } }) };

  // Stdout counts only if stderr is blank. The cut keeps the end: of 4000 characters, the last
  // 1500 remain.
  const output = (exit.stderr.trim() || exit.stdout.trim()).slice(-maxQuotedOutput);
  const noReport = "The test runner didn't produce a report. Check the output for details.";
  return withoutVerdict(appId, output || noReport);
}

/**
 * Counts spec files, not single tests: three files with ten tests each give a total of 3.
 * `isFirstRun` is the `installed` that the preparation returned.
 */
function reportUsage(run: TestSelection, results: TestFileResult[], isFirstRun: boolean): void {
  const count = (wanted: TestStatus) => results.filter(({ status }) => status === wanted).length;
  sendTelemetryEvent("e2e_tests_run", {
    total: results.length,
    passed: count("passed"),
    failed: count("failed"),
    inconclusive: count("inconclusive"),
    first_run: isFirstRun,
    single_file: run.testFile !== undefined,
    parallel: run.parallel === true,
  });
}
