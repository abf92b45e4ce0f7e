/*
 * Puts together the composer of a chat and joins the hooks behind it: the stream, attachments,
 * queue editing, dictation and voice calls. What the user sends passes through submit, which may
 * refuse it, while a voice call hands its turns directly to submitChatMessage. Cancelling pauses a
 * queue that still holds prompts before it stops the stream, and a small hook lifts a pause once
 * nothing waits any more. The strips, the input row and the toolbar receive their state from here.
 */
import { useAtomValue, useStore } from "jotai";
import { Phone } from "lucide-react";
import { useEffect, useEffectEvent } from "react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { type ChatStreamControls, useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import { readDraft, writeDraftText } from "#ui/shared/drafts.ts";
import { GenerateImageDialog } from "#ui/shared/image-generation/generate-image-dialog.tsx";
import { useChatConsents } from "#ui/shared/user-input/use-user-input.ts";
import { useChatModeSelection } from "#ui/base/data/use-chat-mode-selection.ts";
import { useChatState } from "#ui/base/hooks/use-chat-state.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { showInfo } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useAttachments } from "../attachments/use-attachments.ts";
import { ComposerFrame } from "../composer-frame.tsx";
import { GeneratedImagesStrip } from "../images/generated-images-strip.tsx";
import { useProposal } from "../proposals/use-proposal.ts";
import { ContextLimitBanner } from "../tokens/context-limit-banner.tsx";
import { showTokenBarAtom, TokenBar } from "../tokens/token-bar.tsx";
import { ComposerPlusMenu } from "../toolbar/composer-plus-menu.tsx";
import { ComposerToolbar } from "../toolbar/composer-toolbar.tsx";
import { DictationButton, useDictation } from "../voice/dictation.tsx";
import { SpeechDownload } from "../voice/speech-download.tsx";
import { useVoiceCall } from "../voice/use-voice-call.ts";
import { VoiceCallBanner } from "../voice/voice-call-banner.tsx";
import { ChatInputRow } from "./chat-input-row.tsx";
import { ChatNotices } from "./chat-notices.tsx";
import { ChatStrips } from "./chat-strips.tsx";
import { useQueueEditing } from "./use-queue-editing.ts";
import { useSubmitChatMessage } from "./use-submit-chat-message.ts";

/**
 * The composer at the foot of a chat. It stays when the chat changes, since making it takes a quarter
 * of the time of a switch. So what belongs to one chat is kept with `useChatState`, or has a key.
 */
export function ChatInputContainer({ chatId }: { chatId: number }) {
  const { t } = useTranslator("chat");
  const store = useStore();
  const appId = useAtomValue(selectedAppIdAtom);
  const showTokenBar = useAtomValue(showTokenBarAtom);
  const [isImageDialogOpen, setImageDialogOpen] = useChatState(chatId, () => false);
  const { effectiveMode: mode, settings } = useChatModeSelection(chatId);
  const hasConsent = useChatConsents(chatId).length > 0;
  // An undecided proposal holds back new prompts only in the build and plan modes; in other modes
  // it blocks nothing.
  const isSendBlocked = useProposal(chatId).awaitsDecision && (mode === "build" || mode === "plan");

  const stream = useChatStream();
  const { isStreaming } = stream;
  useResumeEmptyQueue(chatId, stream);
  const files = useAttachments(chatId);
  const editing = useQueueEditing(chatId, stream);
  const { submitChatMessage, isPlanSwitchPending } = useSubmitChatMessage({
    chatId,
    stream,
    editing,
  });
  // The draft is read from the store at the moment of the update, not taken from a render, so
  // dictated text is joined to what has been typed since.
  const dictation = useDictation(chatId, (update) =>
    writeDraftText(store, chatId, update(readDraft(store, chatId).text)),
  );
  // A spoken turn carries its own text and skips the checks in submit.
  const call = useVoiceCall({ chatId, isStreaming, onTurn: (text) => submitChatMessage({ text }) });
  // Stands below the hooks, because React needs the same hooks in the same order on every render,
  // also while the settings are loading.
  if (!settings) return null;

  // A changed prompt goes back into the queue, which waits for the decision.
  const isSubmitBlocked = isSendBlocked && editing.editedId === undefined;
  const submit = () => {
    // The dialog that asks for the type of these files is still open. Sending now would leave them
    // out of the prompt.
    if (files.pendingFiles) return;
    if (isSubmitBlocked) {
      // The draft stays as it is, so the user can send it after deciding.
      showInfo(t("composer.chat.decideFirst"));
      return;
    }
    void dictation.recorder.stop();
    void submitChatMessage();
  };
  const cancel = async () => {
    // Called before the first await, so the edit is interrupted at once and not only after the
    // queue has been paused.
    editing.interrupt();
    // The pause comes first, or the end of the cancelled turn would start the next prompt. Also while the
    // queue still shows as paused, which may be for an edit alone.
    if (stream.queuedMessages.length > 0) await stream.pauseQueue();
    // With an empty queue there is nothing to hold back, and the stream is cancelled without a
    // pause.
    stream.cancelStream();
  };
  // Only keeps a voice call from being started; it does not block sending. A running answer, an
  // open question, a dictation, files without a type or a queued prompt under edit each suffice.
  const isBusy =
    isStreaming ||
    hasConsent ||
    isPlanSwitchPending ||
    dictation.status !== "idle" ||
    files.pendingFiles !== null ||
    editing.editedId !== undefined;

  // Parts with the chat's id in their key are made anew on a switch and so lose the state of the
  // former chat. The others stay and merely get a new chatId. The prefixes "images-" and "tokens-"
  // keep the keys of siblings apart. The strips get isSendBlocked as it is, whereas the input row
  // gets the version that lets an edited prompt through.
  return (
    <>
      <ChatNotices key={chatId} chatId={chatId} />
      <div data-testid="chat-input-container" className="flex min-h-0 flex-col">
        {!isStreaming && <ContextLimitBanner key={chatId} chatId={chatId} />}
        <ComposerFrame
          files={files}
          strips={
            <>
              <ChatStrips
                key={chatId}
                chatId={chatId}
                mode={mode}
                isSendBlocked={isSendBlocked}
                stream={stream}
                editing={editing}
              />
              {call.isActive && (
                <VoiceCallBanner {...call} onEnd={call.endCall} onInterrupt={call.interrupt} />
              )}
              <SpeechDownload
                onCancel={() => {
                  // Dictation and calls share this strip, so giving up the download ends both.
                  dictation.recorder.cancel();
                  call.endCall();
                }}
              />
            </>
          }
        >
          <GeneratedImagesStrip
            key={`images-${chatId}`}
            chatId={chatId}
            onGenerateImage={() => setImageDialogOpen(true)}
          />
          <ChatInputRow
            chatId={chatId}
            files={files}
            isStreaming={isStreaming}
            isSendBlocked={isSubmitBlocked}
            disabled={call.isActive}
            onSubmit={submit}
            onCancel={() => void cancel()}
          >
            <DictationButton {...dictation} disabled={call.isActive} />
            {!call.isActive && (
              <IconButton
                label={t("voiceCall.start")}
                tooltipSide="top"
                disabled={isBusy}
                onClick={call.startCall}
              >
                <Phone />
              </IconButton>
            )}
          </ChatInputRow>
          <ComposerToolbar
            chatId={chatId}
            className="pl-1.5"
            plusMenu={
              <ComposerPlusMenu
                chatId={chatId}
                appId={appId}
                hasTokenBar
                onFileSelect={files.addAttachments}
                onGenerateImage={() => setImageDialogOpen(true)}
              />
            }
          />
          {showTokenBar && <TokenBar key={`tokens-${chatId}`} chatId={chatId} />}
        </ComposerFrame>
      </div>
      <GenerateImageDialog
        chatId={chatId}
        defaultAppId={appId}
        open={isImageDialogOpen}
        onOpenChange={setImageDialogOpen}
      />
    </>
  );
}

/** A pause lasts only while prompts wait; otherwise the next queued one would never be sent. */
function useResumeEmptyQueue(chatId: number, stream: ChatStreamControls): void {
  // Arises, for example, when the last waiting prompt of a paused queue is deleted. While a
  // cancellation is settling, the pause is left alone.
  const isPausedForNothing =
    stream.isPaused && stream.queuedMessages.length === 0 && !stream.isCancellationSettling;
  // The id, and not a plain flag, because this component outlives a switch of chats. If chats 4
  // and 7 are both paused for nothing, a flag would stay true between them and the effect would
  // not run for 7.
  const pausedChatId = isPausedForNothing ? chatId : null;
  // Reads the stream of the latest render, so the effect can depend on the chat alone.
  const resume = useEffectEvent(() => void stream.clearPauseOnly());
  useEffect(() => {
    if (pausedChatId !== null) resume();
  }, [pausedChatId]);
}
