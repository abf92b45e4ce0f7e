/*
 * Connects the testing features to the host: request handlers, tools for the agent, and the
 * stopping of work when an app closes or the host cleans up. Closing one app and cleaning up
 * everything share `stopRunsAndRecordings`, which takes an app's id or "all".
 */
import type { AgentServices } from "#host/agent/services.ts";
import { findApp } from "#host/apps/app-records.ts";
import { activeRecordingSessions, stopRecordingSessionForApp } from "#host/apps/recording-holds.ts";
import type { BackgroundWork } from "#host/apps/services.ts";
import type { Shell } from "#host/desktop/types.ts";
import type { Subsystem } from "#host/core/subsystem.ts";
import { forgetAppRecordingState } from "./recording/parked-drafts.ts";
import { registerRecordingHandlers } from "./requests/recording.ts";
import { registerTestsHandlers } from "./requests/tests.ts";
import { stopTestRuns } from "./runs/run-app-tests.ts";
import { createGenerateTestAssertionsTool } from "./tools/generate-test-assertions.ts";
import { createRunTestsTool } from "./tools/run-tests.ts";

/** An app's end-to-end tests: recording them in the preview, and running them on isolated data. */
export function createTestsSubsystem({
  shell,
}: {
  /**
   * A function, so the shell is looked up when an origin is cleared and not when the subsystem is
   * created.
   */
  shell(): Pick<Shell, "session">;
}): Subsystem & Pick<AgentServices, "turnTools"> & { backgroundWork: BackgroundWork } {
  return {
    registerHandlers() {
      registerTestsHandlers();
      registerRecordingHandlers((origin) =>
        shell().session.clearOrigin(origin, { keepsCopies: true }),
      );
    },
    // Decided for each turn, so switching testing on or off for an app takes effect at the next
    // one.
    turnTools: (turn) =>
      turn.chatMode === "local-agent" && findApp(turn.appId)?.testingEnabled
        ? [createRunTestsTool(turn), createGenerateTestAssertionsTool(turn)]
        : [],
    backgroundWork: {
      name: "tests",
      close: (appId) => ({
        settle: () => stopRunsAndRecordings(appId),
        dispose: async () => forgetAppRecordingState(appId),
        reopen() {},
      }),
    },
    // What does not get done in time is reconciled at the next start.
    cleanupSteps: [{ name: "tests", run: () => stopRunsAndRecordings("all") }],
  };
}

async function stopRunsAndRecordings(appId: number | "all"): Promise<void> {
  // The keys are copied into an array, so sessions that end meanwhile don't disturb the loop.
  // `stopTestRuns` takes "all" itself, while recordings are stopped app by app.
  const recorded = appId === "all" ? [...activeRecordingSessions.keys()] : [appId];
  await Promise.all([
    stopTestRuns(appId),
    ...recorded.map((id) => stopRecordingSessionForApp(id, "app-stopped", { skipRestart: true })),
  ]);
}
