/*
 * Mounts the listeners that keep test and recorder state in step with events from outside the
 * page. Draft events change the recorder state of their app, and the deletion of an app clears its
 * test state and its recording. It also starts the collection of test output.
 */
import { useStore } from "jotai";
import { useEffect } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useEntityDeletedHandler } from "#ui/base/services/entity-disposal.tsx";
import { idleRecorder, updateRecorderStateAtom } from "./recording/state.ts";
import { clearAppTestStateAtom } from "./run-state/atoms.ts";
import { useTestRunOutput } from "./run-state/use-test-run-output.ts";

/** What follows tests and recorded drafts for the life of a window, whichever page it shows. */
export function useTestServices(): void {
  const store = useStore();
  useTestRunOutput();

  // The draft ids are compared so that a late name for an earlier draft leaves the current one
  // alone.
  useEffect(
    () =>
      ipcClient.events.recording.onDraftNamed(({ appId, draftId, testName }) =>
        store.set(updateRecorderStateAtom, appId, (state) =>
          state.draft?.draftId === draftId
            ? { ...state, draft: { ...state.draft, testName } }
            : state,
        ),
      ),
    [store],
  );
  // Returning to idle also removes the kept copy of the recording.
  useEffect(
    () =>
      ipcClient.events.recording.onDraftConsumed(({ appId, draftId }) =>
        store.set(updateRecorderStateAtom, appId, (state) =>
          state.draft?.draftId === draftId ? idleRecorder : state,
        ),
      ),
    [store],
  );

  useEntityDeletedHandler("app", (appId) => {
    store.set(clearAppTestStateAtom, appId);
    // The idle state removes the app's entry and its kept steps, which may hold a password.
    store.set(updateRecorderStateAtom, appId, () => idleRecorder);
    // Either may fail when there is nothing to end.
    ipcClient.recording.discardRecordedTestDraft({ appId }).catch(() => {});
    ipcClient.recording.stopRecording({ appId }).catch(() => {});
  });
}
