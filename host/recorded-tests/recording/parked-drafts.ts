import type { RecordedTestDraft } from "#bridge/shared/recorder/records.ts";

/** The last recording of each app, until it is discarded. */
const parkedDrafts = new Map<number, RecordedTestDraft>();

export function parkTestDraft(appId: number, draft: RecordedTestDraft): void {
  parkedDrafts.set(appId, draft);
}

export function findParkedTestDraft(appId: number, draftId: string): RecordedTestDraft | undefined {
  const draft = parkedDrafts.get(appId);
  return draft?.draftId === draftId ? draft : undefined;
}

/** With an id, only the draft of that id. */
export function discardParkedTestDraft(appId: number, draftId?: string): void {
  if (draftId === undefined || findParkedTestDraft(appId, draftId)) parkedDrafts.delete(appId);
}

export function forgetAppRecordingState(appId: number | "all"): void {
  if (appId === "all") parkedDrafts.clear();
  else parkedDrafts.delete(appId);
}
