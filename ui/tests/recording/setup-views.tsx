/*
 * Two views shown around a test recording, both driven by atoms from the recording state. A
 * non-null pending start opens the dialog, whose answer either hands the stored start path to the
 * caller or drops it. The overlay only displays the recorder phase and the progress message and
 * changes neither.
 */
import { useAtom, useAtomValue } from "jotai";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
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
  const [pendingStart, setPendingStart] = useAtom(pendingRecordingStartAtom);
  return (
    <ConfirmDialog
      isOpen={pendingStart !== null}
      title="Start recording from a clean slate?"
      message="Recording starts from a signed-out browser, so Morvint Studio clears the preview's cookies and local storage first. You'll be signed out of your preview and anything the app stored there will be gone. Cookies aren't specific to one preview, so any other app you have running is signed out too. Your app's code and database aren't touched."
      confirmText="Clear and start recording"
      confirmVariant="ink"
      onCancel={() => setPendingStart(null)}
      onConfirm={() => {
        // The path has to be read before the atom is cleared. Cancelling clears it as well but
        // never calls `onContinue`, so either answer closes the dialog.
        if (pendingStart) onContinue(pendingStart.startPath);
        setPendingStart(null);
      }}
    />
  );
}

/** Covers the preview while the environment of a recording is prepared or cleaned up. */
export function RecordingSetupOverlay() {
  const phase = useAtomValue(recorderPhaseAtom);
  const message = useAtomValue(recordingProgressMessageAtom);
  // The overlay is laid out against its nearest positioned ancestor, so the preview's container
  // has to be that ancestor.
  return (
    <div role="status" className="absolute inset-0 flex items-center justify-center bg-paper/80">
      <EmptyState icon={<Spinner className="size-4" />} title={message}>
        {phase === "finishing" || phase === "stopping"
          ? "Hold off on interacting with the preview until this finishes."
          : "VelkrinStudio is preparing an isolated environment for your recording — hold off on interacting with the preview until it's ready."}
      </EmptyState>
    </div>
  );
}
