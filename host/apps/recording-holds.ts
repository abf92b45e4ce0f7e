import { preconditionError } from "#bridge/shared/errors.ts";

/** While a test is being recorded, its session holds the app; other work stays away or stops it. */
export interface RecordingSession {
  appId: number;
  stop(reason: string, options?: RecordingStopOptions): void;
  /** Ends once the app runs on its real settings again, or can't be brought back to them. */
  done: Promise<RecordingEnd>;
}

export interface RecordingStopOptions {
  skipRestart?: boolean;
}

export interface RecordingEnd {
  envRestored: boolean;
}

/** The recording feature enters and removes its sessions here. */
export const activeRecordingSessions = new Map<number, RecordingSession>();

const pendingRecordingAdmissions = new Map<number, { cancelled: boolean }>();
const recordingStartHolds = new Map<number, { count: number; reason: string }>();

/** Reserves the app for a recording that is being set up; null when something stands against it. */
export function beginRecordingAdmission(
  appId: number,
): { readonly cancelled: boolean; release(): void } | null {
  if (isRecordingActive(appId) || recordingStartHolds.has(appId)) return null;
  const admission = { cancelled: false };
  pendingRecordingAdmissions.set(appId, admission);
  return {
    get cancelled() {
      return admission.cancelled;
    },
    release() {
      if (pendingRecordingAdmissions.get(appId) === admission)
        pendingRecordingAdmissions.delete(appId);
    },
  };
}

export function isRecordingActive(appId: number): boolean {
  return activeRecordingSessions.has(appId) || pendingRecordingAdmissions.has(appId);
}

/** `action` completes the sentence "Stop the recording session before you ...". */
export function assertNotRecording(appId: number, action: string): void {
  if (!isRecordingActive(appId)) return;
  throw preconditionError(
    `Stop the recording session before you ${action} — it's holding this app while it records.`,
  );
}

/**
 * Keeps recordings from starting until the returned function is called. Null when one is under way:
 * then the caller's own work must not begin.
 */
export function holdRecordingStart(appId: number, reason: string): (() => void) | null {
  if (isRecordingActive(appId)) return null;
  const hold = recordingStartHolds.get(appId) ?? { count: 0, reason };
  recordingStartHolds.set(appId, hold);
  hold.count++;
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    if (--hold.count === 0) recordingStartHolds.delete(appId);
  };
}

/** What keeps recordings of the app from starting, in the words of the first who holds them. */
export function recordingHoldReason(appId: number): string | null {
  return recordingStartHolds.get(appId)?.reason ?? null;
}

/** Ends the app's recording, also one that is still being set up, and waits until it is over. */
export async function stopRecordingSessionForApp(
  appId: number,
  reason: string,
  options?: RecordingStopOptions,
): Promise<RecordingEnd> {
  const admission = pendingRecordingAdmissions.get(appId);
  if (admission) admission.cancelled = true;
  const session = activeRecordingSessions.get(appId);
  if (!session) return { envRestored: true };
  try {
    session.stop(reason, options);
    return await session.done;
  } catch {
    return { envRestored: false };
  }
}
