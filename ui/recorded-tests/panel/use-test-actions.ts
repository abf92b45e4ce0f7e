/*
 * Gathers what the tests panel can do to an app: run and stop tests, start a recording, switch
 * testing on or off and delete a spec. The actions work through IPC and shared atoms and report
 * back by state, refreshed queries or toasts. A run brackets its IPC call between beginTestRun and
 * finishTestRun, and useRecordTest builds on useRunTests to tell whether something is in the way.
 */
import { useMutation, useQueryClient } from "@tanstack/react-query";
import { useAtomValue, useSetAtom } from "jotai";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useAppPreviewUrl, useAppRunState } from "#ui/shared/app-run/state-hooks.ts";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { usePreviewIframe } from "#ui/shared/preview/frame/provider.ts";
import { recordingStartPath } from "#ui/shared/preview/paths.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { withoutEntry } from "#ui/base/state/collections.ts";
import { previewModeAtom } from "#ui/base/state/panels.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { pendingRecordingStartAtom, recorderPhaseAtom } from "../recording/state.ts";
import { currentTestRunStateAtom, updateTestRunStateAtom } from "../run-state/atoms.ts";
import { beginTestRun, finishTestRun, isPartialRun, type TestRun } from "../run-state/run-state.ts";
import { knownSpecs } from "../run-state/specs-query.ts";

export const runHint = phrase("home:tests.panel.duringDatabaseIsolatedRuns");

/** A run goes on, and stores its results, when the panel is closed meanwhile. */
export function useRunTests(appId: number) {
  const queryClient = useQueryClient();
  const { settings } = useSettings();
  const update = useSetAtom(updateTestRunStateAtom);
  const isRunning = useAtomValue(currentTestRunStateAtom).phase !== "idle";
  const isAppRunning = useAppPreviewUrl(appId) !== null;
  const { phase } = useAppRunState(appId);

  async function runTests(run: TestRun): Promise<void> {
    // Marks the start before the IPC call. The known specs are read here and again at the end,
    // since the list may have changed during the run.
    update(appId, (state) => beginTestRun(state, knownSpecs(queryClient, appId), run));
    const parallel = settings?.testParallel === true && !isPartialRun(run);
    // A rejected call becomes a result with an infraError, so finishTestRun is still reached. If
    // it threw instead, the state would stay as beginTestRun left it.
    const result = await ipcClient.tests
      .runAppTests({ appId, ...run, headed: settings?.testHeaded === true, parallel })
      .catch((error: unknown) => ({ infraError: { message: errorMessage(error) } }));
    update(appId, (state) => finishTestRun(state, knownSpecs(queryClient, appId), run, result));
  }

  return {
    run: (run: TestRun = {}) => void runTests(run),
    // Leaves the run state alone. The pending runAppTests call updates it once it settles, and a
    // failed stop is ignored.
    stop: () => void ipcClient.tests.stopAppTests({ appId }).catch(() => {}),
    isRunning,
    isAppRunning,
    // After a run on a database of its own, the server is there before it can be reached.
    isAppStarting: phase === "starting" || (phase === "ready" && !isAppRunning),
    canRun: isAppRunning && !isRunning,
  };
}

/** Leads to the preview, which asks for confirmation. */
export function useRecordTest(appId: number) {
  const { t } = useTranslator("home");
  const { isAppRunning, isAppStarting, isRunning } = useRunTests(appId);
  const isRecording = useAtomValue(recorderPhaseAtom) !== "idle";
  const appUrl = useAppPreviewUrl(appId)?.appUrl;
  const { state } = usePreviewIframe(appId);
  const setPendingStart = useSetAtom(pendingRecordingStartAtom);
  const setPreviewMode = useSetAtom(previewModeAtom);
  // The first reason that holds wins, so the order matters: an app that is starting may have no
  // preview URL yet, and checking that first would ask the user to start it again. With no
  // obstacle the value is false and the general hint is used.
  const obstacle =
    (isAppStarting && t("tests.panel.waitAppStart")) ||
    (!isAppRunning && t("tests.panel.startAppRecordTest")) ||
    (isRunning && t("tests.panel.waitCurrentTestRun")) ||
    (isRecording && t("tests.panel.recordingSessionAlreadyIn"));
  return {
    hint: obstacle || t("tests.panel.clickThroughAppIn"),
    canRecord: !obstacle,
    // Starts no recording itself but stores a request with the app and the start path, then shows
    // the preview. The caller has to heed canRecord, which is not tested here.
    record() {
      setPendingStart({ appId, startPath: recordingStartPath(state, appUrl) });
      setPreviewMode("preview");
    },
  };
}

export function useSetTestingEnabled(appId: number) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (enabled: boolean) => ipcClient.app.setTestingEnabled({ appId, enabled }),
    // Returning the promise keeps the mutation pending until the app's details in use have been
    // fetched again.
    onSuccess: () => queryClient.invalidateQueries({ queryKey: queryKeys.apps.detail({ appId }) }),
    onError: (error) => showError(error.message || t("tests.panel.failedUpdateTestingSetting")),
  });
}

const uncommittedNotes = {
  untracked: phrase("home:tests.panel.deletedUntracked"),
  "commit-failed": phrase("home:tests.panel.deletedNotCommitted"),
};

export function useDeleteTest(appId: number) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const update = useSetAtom(updateTestRunStateAtom);
  return useMutation({
    mutationFn: (testFile: string) => ipcClient.tests.deleteAppTest({ appId, testFile }),
    onSuccess({ file, uncommittedReason }) {
      const note = uncommittedReason && ` (${t(uncommittedNotes[uncommittedReason])})`;
      showSuccess(t("tests.panel.deleted", { file: fileNameOf(file) }) + (note ?? ""));
      // Drops the stored result, which would otherwise outlive the file and apply to a new spec at
      // the same path.
      update(appId, (state) => ({ ...state, results: withoutEntry(state.results, file) }));
      const { tests, versions, uncommittedFiles } = queryKeys;
      // Not awaited, so the deletion counts as done without waiting for these lists. Versions and
      // uncommitted files are among them because a deletion may be committed or left uncommitted.
      for (const keyOf of [tests.list, versions.list, uncommittedFiles.byApp])
        void queryClient.invalidateQueries({ queryKey: keyOf({ appId }) });
    },
    onError: (error) => showError(error.message || t("tests.panel.failedDeleteTest")),
  });
}
