/*
 * Holds an app for a recording session and starts it, or answers with the reason why it can't. The
 * app is held first and checked for obstacles while held; the hold ends once a session exists or
 * the start is refused. Refusals come back as results, while errors thrown by the checks reach the
 * caller.
 */
import type { RecordingStartResult } from "#bridge/contracts/recording.ts";
import { isOnTestBranch, loadApp } from "#host/apps/app-records.ts";
import { beginRecordingAdmission, recordingHoldReason } from "#host/apps/recording-holds.ts";
import { runningApps } from "#host/runner/servers/running-apps.ts";
import { leaveTestBranch, notRestoredFrom } from "../isolation/leftover-branch.ts";
import { isTestRunActive } from "../runs/run-app-tests.ts";
import {
  endedBeforeReady,
  HostRecordingSession,
  refusedStart,
  type SessionRequest,
} from "./session.ts";

export async function startRecording(request: SessionRequest): Promise<RecordingStartResult> {
  const { appId } = request;
  const admission = beginRecordingAdmission(appId);
  if (!admission) {
    // A reason means that other work holds the app; without one, the holder is taken to be a
    // recording.
    const holder = recordingHoldReason(appId);
    return refusedStart(
      appId,
      holder
        ? `Wait for Morvint Studio to ${holder} before starting a recording.`
        : "A recording session is already in progress for this app.",
    );
  }
  try {
    const obstacle = await findObstacle(appId);
    // The checks await, so a cancel can arrive meanwhile; it wins over any obstacle found.
    if (admission.cancelled) return refusedStart(appId, endedBeforeReady);
    // The session replaces the admission in one synchronous step: the app is never free in between.
    return obstacle ? refusedStart(appId, obstacle) : new HostRecordingSession(request).started;
  } finally {
    admission.release();
  }
}

async function findObstacle(appId: number): Promise<string | undefined> {
  if (!loadApp(appId).testingEnabled)
    return "Testing isn't enabled for this app. Enable it in the Tests panel before recording.";
  if (isTestRunActive(appId)) return "Stop the running tests before starting a recording session.";
  if (!runningApps.get(appId)?.proxy?.url)
    return "Start the app before recording — the dev server isn't running.";
  // Comes after the plain checks, so a start that they refuse doesn't get this far. The app is
  // then loaded again to see whether it has really left the branch.
  await leaveTestBranch(appId);
  return isOnTestBranch(loadApp(appId)) ? notRestoredFrom("session") : undefined;
}
