import { useAtomValue, useStore } from "jotai";
import { errorMessage } from "#bridge/shared/errors.ts";
import { isOwnProvider } from "#bridge/shared/models/providers.ts";
import type { ChatMode, ModelSelection } from "#bridge/shared/settings-record.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import type { ChatSubmitRequest } from "#ui/shared/chat-stream/chat-stream.ts";
import { type ChatStreamControls, refusalOf } from "#ui/shared/chat-stream/use-chat-stream.ts";
import {
  type Draft,
  emptyDraft,
  readDraft,
  restoreWhenRefused,
  writeDraft,
} from "#ui/shared/drafts.ts";
import { useOpenPreviewIfNodeSetupRequired } from "#ui/shared/first-prompt/use-open-preview-if-node-setup-required.ts";
import { useOpenNewChat } from "#ui/base/chat-tabs/use-open-new-chat.ts";
import { useChatModeSelection } from "#ui/base/data/use-chat-mode-selection.ts";
import { useChatRef } from "#ui/base/hooks/use-chat-state.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { getTelemetry } from "#ui/base/telemetry/telemetry.ts";
import { showError, showInfo } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";
import { encodingOf } from "../editor/mention-encoding.ts";
import { useComposerImages } from "../images/use-composer-images.ts";
import { useNewProposal } from "../proposals/use-proposal.ts";
import { usePlanSwitch } from "./use-plan-switch.ts";
import { usePreviewSelection } from "./use-preview-selection.ts";
import type { QueueEditing } from "./use-queue-editing.ts";
import { useVisualEdits } from "./use-visual-edits.ts";

interface SubmitOptions {
  chatId: number;
  stream: ChatStreamControls;
  editing: QueueEditing;
}

type Request = ChatSubmitRequest & ReturnType<typeof restoreWhenRefused>;

/** Sends what stands in the composer, and puts it back when it could not be sent. */
export function useSubmitChatMessage({ chatId, stream, editing }: SubmitOptions) {
  const store = useStore();
  const openNewChat = useOpenNewChat();
  const appId = useAtomValue(selectedAppIdAtom);
  const { isLoading, selectedMode, selectedModel, storedChatMode } = useChatModeSelection(chatId);
  const planSwitch = usePlanSwitch(chatId, isLoading ? null : selectedMode);
  const findNewProposal = useNewProposal(chatId);
  const selection = usePreviewSelection();
  const visualEdits = useVisualEdits();
  const images = useComposerImages(chatId);
  const openPreviewIfNodeSetupRequired = useOpenPreviewIfNodeSetupRequired();
  /** Ends when every earlier prompt has been handed on, so that none overtakes a slow classifier. */
  const earlierSendsRef = useChatRef<Promise<unknown>>(chatId, Promise.resolve());

  /** From here on a reload brings the draft back, unless the host has it. */
  const requestOf = (target: number, draft: Draft): Request => ({
    chatId: target,
    prompt: draft.text,
    attachments: draft.attachments,
    selectedComponents: draft.selectedComponents?.map(visualEdits.withEditedText),
    redo: false,
    ...restoreWhenRefused(store, target, draft),
  });

  const startTurn = (request: ChatSubmitRequest) => {
    void openPreviewIfNodeSetupRequired(appId);
    stream.streamMessage(request);
    getTelemetry().capture("chat:submit");
  };

  const openPlanChat = async (inApp: number): Promise<number> => {
    const planChatId = await openNewChat({
      appId: inApp,
      initialChatMode: "plan",
      fromChatId: chatId,
    });
    if (store.get(selectedChatIdAtom) === planChatId)
      showInfo(phrase("chat:composer.chat.switchedToNewChat"));
    return planChatId;
  };

  const sendToPlanChat = async (draft: Draft, here: Request, opened: Promise<number>) => {
    try {
      const planChatId = await opened;
      const request = requestOf(planChatId, { ...draft, selectedComponents: undefined });
      here.onAccepted();
      startTurn({ ...request, requestedChatMode: "plan" });
    } catch (error) {
      here.onSettled({ success: false });
      showError(errorMessage(error));
    }
  };

  const sendToThisChat = async (request: ChatSubmitRequest, editsSaved: Promise<void>) => {
    // The error banner tells of a refused turn, but not of a prompt that the queue refuses.
    if (stream.isStreaming) stream.queueMessage({ ...request, onAcceptanceRejected: showError });
    else {
      await editsSaved;
      const mode = isLoading
        ? null
        : (storedChatMode ?? (await classifyPromptMode(request.prompt, selectedModel)));
      // Who waits for the end of an answer may be faster than the changes that it proposes.
      if (selectedMode === "build" && !request.isSpoken && (await findNewProposal()))
        request.onSettled?.({ success: false });
      else startTurn({ ...request, requestedChatMode: mode });
    }
  };

  /** A spoken text goes out by itself, and leaves the composer as it is. */
  const submitChatMessage = async (spoken?: { text: string }): Promise<void> => {
    const unsentImages = spoken ? [] : images.unsent();
    const written = spoken ? { ...emptyDraft, ...spoken } : readDraft(store, chatId);
    const mentions = unsentImages.map(({ fileName: value }) =>
      encodingOf({ type: "media", value }),
    );
    // On a line of their own they are attached, and are no words of the user.
    const text = [written.text, mentions.join(" ")].filter((part) => part.trim() !== "").join("\n");
    const draft = { ...written, text };
    if (text === "" && draft.attachments.length === 0) return;

    const refusal = refusalOf({ prompt: text, attachments: draft.attachments });
    if (refusal) {
      showError(refusal);
      return;
    }
    const markImagesSent = () => images.dismiss(unsentImages.map(({ jobId }) => jobId));
    if (editing.editedId !== undefined) {
      if (await editing.save(draft)) markImagesSent();
      return;
    }

    // Everything is taken before the first wait, so that a second Enter finds nothing to send.
    markImagesSent();
    if (!spoken) {
      // "Put this picture on the page" would come without it.
      if (images.jobs.some(({ status }) => status === "pending"))
        showInfo(phrase("chat:composer.images.notReadyYet"));
      writeDraft(store, chatId, emptyDraft);
      selection.clearAndStopPicking();
    }
    const planChat = appId === null ? null : planSwitch.takeNewChat(() => openPlanChat(appId));
    const request = { ...requestOf(chatId, draft), ...(spoken && { isSpoken: true }) };
    // Else the model would change the same components without them, and they could not be saved any more.
    const editsSaved = selectedMode === "ask" ? Promise.resolve() : visualEdits.save();
    earlierSendsRef.current = earlierSendsRef.current.then(() =>
      planChat ? sendToPlanChat(draft, request, planChat) : sendToThisChat(request, editsSaved),
    );
    await earlierSendsRef.current;
  };

  return { submitChatMessage, isPlanSwitchPending: planSwitch.isPending };
}

const classifierTimeoutMs = 1500;

/** Null leaves the choice to the host. The classifier is a service elsewhere, which reads the prompt. */
async function classifyPromptMode(
  prompt: string,
  model: ModelSelection | undefined,
): Promise<ChatMode | null> {
  if (prompt.trim() === "" || (model && isOwnProvider(model.provider))) return null;
  const { promise, resolve } = Promise.withResolvers<ChatMode | null>();
  const timer = setTimeout(() => resolve(null), classifierTimeoutMs);
  ipcClient.chat.classifyMode({ prompt }).then(
    ({ mode }) => resolve(mode),
    () => resolve(null),
  );
  return promise.finally(() => clearTimeout(timer));
}
