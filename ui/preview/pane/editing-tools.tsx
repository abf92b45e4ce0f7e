import { useSetAtom } from "jotai";
import { CircleDot, PencilRuler, SquareDashedMousePointer } from "lucide-react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useAppPreviewUrl } from "#ui/shared/app-run/state-hooks.ts";
import { usePreviewIframe } from "#ui/shared/preview/frame/provider.ts";
import { usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";
import { closeVisualEditorAtom } from "#ui/shared/preview/state.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { commandModifier, useKeyboardShortcut } from "#ui/base/hooks/use-keyboard-shortcut.ts";
import type { PreviewRecorder } from "../extensions.ts";
import { recordingStartPath } from "#ui/shared/preview/paths.ts";

interface EditingToolsProps {
  appId: number;
  disabled: boolean;
  recorder: PreviewRecorder | undefined;
  /** Missing where no composer takes the picture. */
  onAnnotate: (() => void) | undefined;
}

/** The tools that work on the page: picking a component, annotating, recording a test. */
export function EditingTools({ appId, disabled, recorder, onAnnotate }: EditingToolsProps) {
  const { state, send } = usePreviewIframe(appId);
  const { app } = useApp(appId);
  const appUrl = useAppPreviewUrl(appId)?.appUrl;
  const closeVisualEditor = useSetAtom(closeVisualEditorAtom);
  const isReady = !disabled && state.selectorReady;
  const isRecorderIdle = !recorder || recorder.phase === "idle";

  const togglePicker = () => {
    if (!isReady) return;
    closeVisualEditor();
    send({ type: "PICKER_TOGGLED" });
  };
  useKeyboardShortcut("c", { ...commandModifier(), shift: true }, togglePicker, isReady);
  usePreviewPageMessages({ "velkrin-studio-select-component-shortcut": togglePicker });

  const startRecording = () => recorder?.requestStartRecording(recordingStartPath(state, appUrl));

  return (
    <div role="group" aria-label="Preview editing tools" className="flex items-center gap-1">
      <IconButton
        variant="tool"
        label={state.picking ? "Deactivate component selector" : "Select component"}
        shortcut={state.picking ? undefined : "mod+shift+c"}
        pressed={state.picking}
        disabled={!isReady}
        data-testid="preview-pick-element-button"
        onClick={togglePicker}
      >
        <SquareDashedMousePointer />
      </IconButton>
      {onAnnotate && (
        <IconButton
          variant="tool"
          label={
            isRecorderIdle
              ? "Activate annotator"
              : "Finish the recording before using the annotator"
          }
          disabled={!isReady || state.picking || !isRecorderIdle}
          focusableWhenDisabled
          data-testid="preview-annotator-button"
          onClick={onAnnotate}
        >
          <PencilRuler />
        </IconButton>
      )}
      {recorder && app?.testingEnabled && (
        <IconButton
          variant="tool"
          label={recordLabel(recorder)}
          pressed={!isRecorderIdle}
          disabled={disabled || state.picking || !isRecorderIdle}
          focusableWhenDisabled
          data-testid="preview-record-button"
          onClick={startRecording}
        >
          {recorder.phase === "busy" ? (
            <Spinner />
          ) : (
            <CircleDot className={recorder.phase === "recording" ? "text-danger" : undefined} />
          )}
        </IconButton>
      )}
    </div>
  );
}

function recordLabel({ phase, progressMessage }: PreviewRecorder): string {
  return {
    idle: "Record test",
    busy: progressMessage,
    recording: "Recording — use the bar below to stop",
    reviewing: "Finish the recorded test in the bar below first",
  }[phase];
}
