/*
 * Two views for the time around a recording. The dialog is open as long as the shared atom holds a
 * pending start: confirming passes its start path to the caller and then empties the atom,
 * cancelling only empties it. The overlay takes its text from the recorder phase and progress
 * message, and has no condition of its own, so it shows for as long as it is mounted.
 */
import { useAtom, useAtomValue } from "jotai";
import { useEffect } from "react";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { usePostToPreviewPage } from "#ui/shared/preview/page-messages.ts";
import {
  pendingRecordingStartAtom,
  recorderPhaseAtom,
  recordingProgressMessageAtom,
} from "./state.ts";

export function CleanSlateRecordingDialog({
  onContinue,
}: {
  onContinue(startPath?: string): void;
}) {
  const { t } = useTranslator("home");
  const [pendingStart, setPendingStart] = useAtom(pendingRecordingStartAtom);
  const post = usePostToPreviewPage();
  const isOpen = pendingStart !== null;
  useEffect(() => {
    // Depends on `isOpen` and not on the pending start itself, so replacing one pending start by
    // another while the dialog is open posts nothing more.
    if (isOpen) post({ type: "morvint-keep-entries" });
  }, [isOpen, post]);
  return (
    <ConfirmDialog
      isOpen={isOpen}
      title={t("tests.recording.startRecordingFromClean")}
      message={t("tests.recording.recordingStartsFromSigned")}
      confirmText={t("tests.recording.clearStartRecording")}
      confirmVariant="ink"
      onCancel={() => setPendingStart(null)}
      onConfirm={() => {
        // `startPath` may be undefined here; a start without a path is still a start.
        if (pendingStart) onContinue(pendingStart.startPath);
        setPendingStart(null);
      }}
    />
  );
}

/** Covers the preview while the environment of a recording is prepared or cleaned up. */
export function RecordingSetupOverlay() {
  const { t } = useTranslator("home");
  const phase = useAtomValue(recorderPhaseAtom);
  const message = useAtomValue(recordingProgressMessageAtom);
  return (
    <div role="status" className="absolute inset-0 flex items-center justify-center bg-paper/80">
      <EmptyState icon={<Spinner className="size-4" />} title={t(message)}>
        {phase === "finishing" || phase === "stopping"
          ? t("tests.recording.holdOffOnInteracting")
          : t("tests.recording.velkrinstudioPreparingIsolatedEnvironment")}
      </EmptyState>
    </div>
  );
}
