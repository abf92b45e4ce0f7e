/*
 * Runs an app's tests in an isolated environment, one run at a time, and tells the windows when a
 * run starts, prints and finishes. A new run aborts the app's current one, waits for its teardown,
 * and then takes its turn in the operation coordinator. `activeTestRuns` holds the latest run of
 * each app from before these waits until after the teardown, so a run that is still waiting can be
 * stopped, too. Once the environment is set up, it is torn down whether the tests finish or throw.
 */
import {
  type TestOutputEvent,
  type TestRunResult,
  type TestRunStateEvent,
  testsEvents,
} from "#bridge/contracts/tests.ts";
import { broadcastToWindows } from "#bridge/host/broadcast.ts";
import {
  ErrorKind,
  errorMessage,
  isVelkrinStudioError,
  VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { isOnTestBranch, loadApp } from "#host/apps/app-records.ts";
import { appOperationCoordinator, claimsOfUnknownWork } from "#host/apps/operation-coordinator.ts";
import { isRecordingActive } from "#host/apps/recording-holds.ts";
import { createLogger } from "#host/base/logging.ts";
import { leaveTestBranch, notRestoredFrom } from "../isolation/leftover-branch.ts";
import { setupIsolatedTestEnvironment } from "../isolation/setup.ts";
import { invalidTestFile, normalizeSpecPath } from "../specs/paths.ts";
import { runPlaywrightTests, type TestSelection, withoutVerdict } from "./playwright.ts";

const log = createLogger("tests_handlers");

const restoreWarning =
  "Morvint Studio couldn't restore your app's real database settings after the test run. Restore .env.local before running the app again.";

export interface TestRunOptions extends TestSelection {
  source: TestRunStateEvent["source"];
  signal?: AbortSignal | undefined;
}

/** `done` settles after the teardown. */
const activeTestRuns = new Map<number, { controller: AbortController; done: Promise<void> }>();

export const isTestRunActive = (appId: number) => activeTestRuns.has(appId);

/** Resolves once the run, or those of all apps, has ended and cleaned up. */
export async function stopTestRuns(appId: number | "all"): Promise<void> {
  const runs = [...activeTestRuns].filter(([id]) => appId === "all" || id === appId);
  // All are aborted before any is awaited, so the teardowns can overlap instead of each waiting
  // for the one before.
  for (const [, { controller }] of runs) controller.abort();
  await Promise.all(runs.map(([, { done }]) => done));
}

/** Runs an app's tests on isolated data, in place of its current run if it has one. */
export async function runAppTests(options: TestRunOptions): Promise<TestRunResult> {
  const { appId, source, testLine, grep } = options;
  const testFile = options.testFile === undefined ? undefined : normalizeSpecPath(options.testFile);
  if (options.testFile !== undefined && !testFile)
    return withoutVerdict(appId, invalidTestFile(options.testFile));
  if (isRecordingActive(appId))
    return withoutVerdict(appId, "Stop the recording session before running tests.");

  // Must come before the `set` below: the runs to stop are picked at once, and a run that found
  // itself among them would wait for its own end. Nothing is awaited between the recording check
  // and the `set`, so no recording can slip in between.
  const previousEnded = stopTestRuns(appId);
  const { promise: done, resolve } = Promise.withResolvers<void>();
  const run = { controller: new AbortController(), done };
  activeTestRuns.set(appId, run);
  // Either side can end the run: `stopTestRuns` through the controller, or the caller through its
  // own signal.
  const signal = AbortSignal.any([
    run.controller.signal,
    ...(options.signal ? [options.signal] : []),
  ]);
  const announce = (state: TestRunStateEvent["state"], outcome?: Partial<TestRunResult>) => {
    const event: TestRunStateEvent = { appId, source, state, testFile, testLine, grep, ...outcome };
    broadcastToWindows(testsEvents.runState.channel, event);
  };

  let result: TestRunResult = { appId, results: [] };
  try {
    await previousEnded;
    loadApp(appId);
    announce("started");
    result = await runExclusively({ ...options, testFile }, signal);
    return result;
  } catch (error) {
    // Kept for the finished event, which is sent even if the run throws.
    result = withoutVerdict(appId, errorMessage(error));
    if (isVelkrinStudioError(error)) throw error;
    throw new VelkrinStudioError(errorMessage(error), ErrorKind.Internal, { cause: error });
  } finally {
    // The panel receives the rest as the result of its request.
    announce("finished", source === "agent" ? result : { isolation: result.isolation });
    // A newer run may have taken the entry while this one was ending; deleting it would hide that
    // run from `stopTestRuns`.
    if (activeTestRuns.get(appId) === run) activeTestRuns.delete(appId);
    // Comes after the entry is removed, so whoever waited for `done` doesn't find this run still
    // active.
    resolve();
  }
}

async function runExclusively(selection: TestSelection, signal: AbortSignal) {
  const { appId } = selection;
  const onOutput = (chunk: string, phase: TestOutputEvent["phase"] = "setup") =>
    broadcastToWindows(testsEvents.output.channel, { appId, chunk, phase });

  // Decides only whether to show the message; the run takes its turn through `run` below in either
  // case.
  if (appOperationCoordinator.isBusy(appId, claimsOfUnknownWork)) {
    log.info(`Test run for app ${appId} is waiting for another app operation to finish`);
    onOutput("Waiting for a previous test cleanup or app operation to finish…\n");
  }
  await leaveTestBranch(appId);

  const request = { appId, operation: "run-app-tests", refuseWhenRecording: "run tests" };
  return appOperationCoordinator.run({ ...request, resources: claimsOfUnknownWork }, async () => {
    // Loaded only once the turn has come, because the settings may have changed during the wait.
    const app = loadApp(appId);
    if (!app.testingEnabled) {
      return withoutVerdict(
        appId,
        "Testing isn't enabled for this app. Enable it in the Tests panel before running tests.",
      );
    }
    if (isOnTestBranch(app)) return withoutVerdict(appId, notRestoredFrom("session"));

    const environment = await setupIsolatedTestEnvironment({ app, signal, emit: onOutput });
    const { isolation, infraError, testCredentials: testEnv } = environment;
    let result: TestRunResult;
    try {
      result = infraError
        ? { appId, results: [], infraError }
        : await runPlaywrightTests({ ...selection, signal, onOutput, testEnv });
    } catch (error) {
      // The teardown comes before the error leaves. If the settings weren't restored, a new error
      // adds the warning to the message and keeps the first one as its cause.
      if ((await environment.teardown()).envRestored) throw error;
      throw new Error(withRestoreWarning(errorMessage(error)), { cause: error });
    }
    if ((await environment.teardown()).envRestored) return { ...result, isolation };
    // The results are kept beside the warning, so even a run whose tests all passed carries an
    // `infraError` here. An earlier message stays in front of the warning.
    const message = withRestoreWarning(result.infraError?.message);
    return { ...result, isolation, infraError: { message } };
  });
}

const withRestoreWarning = (message: string | undefined) =>
  message ? `${message}\n\n${restoreWarning}` : restoreWarning;
