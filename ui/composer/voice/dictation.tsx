import { useLexicalComposerContext } from "@lexical/react/LexicalComposerContext";
import { CircleStop, Mic } from "lucide-react";
import { useState } from "react";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useChatState, useOnLeaveChat } from "#ui/base/hooks/use-chat-state.ts";
import { useStoreSnapshot } from "#ui/base/hooks/store-hooks.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { VoiceRecorder } from "./voice-recorder.ts";

/** Changes the text of a composer. That of the first render for a chat is kept. */
type TextUpdater = (update: (text: string) => string) => void;

export type Dictation = ReturnType<typeof useDictation>;

/** Appends what the user dictates to the text of a chat's composer, or of the one at home. */
export function useDictation(chatId: number | null, updateText: TextUpdater) {
  const [recorder] = useChatState(
    chatId,
    () =>
      new VoiceRecorder({
        onTranscription(words) {
          if (words) updateText((text) => (/\S$/.test(text) ? `${text} ${words}` : text + words));
        },
        onError: showError,
      }),
  );
  useOnLeaveChat(chatId, () => {
    // What was said so far still reaches the text, which outlives the view.
    if (recorder.status.getSnapshot() === "idle") recorder.cancel();
    else void recorder.stop();
  });
  return { recorder, status: useStoreSnapshot(recorder.status) };
}

/** Stands inside the editor's row. */
export function DictationButton({
  recorder,
  status,
  disabled,
}: Dictation & { disabled?: boolean }) {
  const { t } = useTranslator("chat");
  const [editor] = useLexicalComposerContext();
  const [isEnabled, setEnabled] = useState(false);
  const { label, icon } = {
    idle: {
      label: isEnabled ? t("composer.voice.voiceText") : t("composer.voice.enableVoiceText"),
      icon: <Mic />,
    },
    recording: { label: t("composer.voice.stopRecording"), icon: <CircleStop /> },
    transcribing: { label: t("composer.voice.transcribing"), icon: <Spinner /> },
  }[status];
  return (
    <IconButton
      label={label}
      tooltipSide="top"
      disabled={disabled || status === "transcribing"}
      className={cn(status === "recording" && "bg-danger-wash text-danger hover:text-danger")}
      onClick={() => {
        setEnabled(true);
        // The button is disabled during recognition and would drop the focus.
        if (status === "recording") editor.focus();
        void (status === "recording" ? recorder.stop() : recorder.start());
      }}
    >
      {icon}
    </IconButton>
  );
}
