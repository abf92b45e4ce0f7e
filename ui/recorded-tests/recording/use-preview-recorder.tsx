/*
 * Joins the recording controller, the recorder atoms and the two set-up views into one object for
 * the preview panel, or undefined without a previewed app. A start takes two steps: the request
 * only stores a pending start, and the dialog inside `statusStrip` then calls the controller. The
 * strip must therefore be rendered for a request to have any effect.
 */
import { useAtomValue, useSetAtom } from "jotai";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { CleanSlateRecordingDialog, RecordingSetupOverlay } from "./setup-views.tsx";
import { RecordingToolbar } from "./recording-toolbar.tsx";
import {
  pendingRecordingStartAtom,
  recorderPhaseAtom,
  recordingProgressMessageAtom,
} from "./state.ts";
import { useRecordingController } from "./use-recording-controller.ts";

/** The recorder of the selected app, in the form that the preview panel takes. */
export function usePreviewRecorder() {
  const { t } = useTranslator();
  const { appId, controller, reloadKey } = useRecordingController();
  const phase = useAtomValue(recorderPhaseAtom);
  const progressMessage = useAtomValue(recordingProgressMessageAtom);
  const setPendingStart = useSetAtom(pendingRecordingStartAtom);
  // Stays below the hooks, which React needs to run in the same order on each render.
  if (appId === null || !controller) return undefined;

  // "starting", "authenticating", "finishing" and "stopping" all become "busy".
  const isBusy = phase !== "idle" && phase !== "recording" && phase !== "reviewing";
  return {
    phase: isBusy ? ("busy" as const) : phase,
    progressMessage: t(progressMessage),
    reloadKey,
    requestStartRecording: (startPath?: string) => setPendingStart({ appId, startPath }),
    recordNavigation: (path: string) => controller.recordNavigation(path),
    recordHistoryMove: (kind: "back" | "forward" | "reload") => controller.recordHistoryMove(kind),
    statusStrip: (
      <>
        {phase !== "idle" && <RecordingToolbar controller={controller} />}
        <CleanSlateRecordingDialog onContinue={(startPath) => void controller.start(startPath)} />
      </>
    ),
    setupOverlay: <RecordingSetupOverlay />,
  };
}
