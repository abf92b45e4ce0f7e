import type { TestInfraError, TestIsolation } from "#bridge/contracts/tests.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { RecordingAuthSetup } from "#bridge/shared/recorder/records.ts";
import type { RecordingEnd, RecordingStopOptions } from "#host/apps/recording-holds.ts";
import { createLogger } from "#host/base/logging.ts";
import type { AppRecord } from "#host/core/database/index.ts";

const log = createLogger("isolated_test_db");

export const testRunStopped = "Test run stopped.";

export interface IsolationRequest {
  app: AppRecord;
  /** Looked at between the steps; a request to a service is never interrupted. */
  signal: AbortSignal;
  /** Receives lines of progress and warnings for the user. */
  emit(text: string): void;
}

/** What keeps a test run or a recording away from the app's real data. */
export interface IsolatedTestEnvironment {
  isolation: TestIsolation;
  /** Environment variables for the generated sign-in fixtures. */
  testCredentials?: Record<string, string>;
  /** The test user, for the sign-in script of the preview. */
  authSetup?: RecordingAuthSetup;
  /** The set-up failed, and nothing may run. */
  infraError?: TestInfraError;
  /** To be called once, also after a failure. Never rejects. */
  teardown(options?: RecordingStopOptions): Promise<RecordingEnd>;
}

export function withoutIsolation(reason?: string): IsolatedTestEnvironment {
  return { isolation: { mode: "none", reason }, teardown: async () => ({ envRestored: true }) };
}

/** For a set-up that has already undone what it could. */
export function failedSetup(
  { app, signal }: IsolationRequest,
  failure: { error: unknown; what: string; reason: string; end: RecordingEnd },
): IsolatedTestEnvironment {
  const message = `Couldn't set up an isolated ${failure.what}, so the run was stopped. Your real data was not touched. Reason: ${errorMessage(failure.error)}`;
  if (!signal.aborted) log.error(`App ${app.id}: ${message}`);
  return {
    isolation: { mode: "none", reason: signal.aborted ? testRunStopped : failure.reason },
    infraError: { message: signal.aborted ? testRunStopped : message },
    teardown: async () => failure.end,
  };
}

export function userVariables({ email, password }: { email: string; password: string }) {
  return { VELKRIN_STUDIO_TEST_USER_EMAIL: email, VELKRIN_STUDIO_TEST_USER_PASSWORD: password };
}
