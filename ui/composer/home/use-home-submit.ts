/*
 * Turns the contents of the home composer into a chat. A plain chat is handed to the first-prompt
 * flow as a payload; the other two actions create a project and a chat here, move the draft over
 * and select the new chat. Of those, research sends the prompt at once, while a chat project
 * leaves it as a draft. Composer values are read from the store at the moment of the call, so
 * typing does not re-render the users of this hook.
 */
import { useStore } from "jotai";
import { useRef, useState } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { sentenceEnd } from "#bridge/shared/sentence-end.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import {
  clearHomeDraft,
  readDraftAttachments,
  restoreWhenRefused,
  writeDraft,
} from "#ui/shared/drafts.ts";
import { type FirstPromptPayload, hasContent } from "#ui/shared/first-prompt/records.ts";
import { useFirstPromptSend } from "#ui/shared/first-prompt/use-first-prompt.ts";
import { useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useChatModeSelection } from "#ui/base/data/use-chat-mode-selection.ts";
import { useCreateChat } from "#ui/base/data/use-create-chat.ts";
import {
  homeActionTypeAtom,
  homeChatInputValueAtom,
  homeChatModeAtom,
  homeSelectedAppAtom,
} from "#ui/base/state/composer.ts";
import { getTelemetry } from "#ui/base/telemetry/telemetry.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";

/** What the home screen does with the prompt in its composer. */
export function useHomeSubmit() {
  const { t } = useTranslator("chat");
  const store = useStore();
  const createChat = useCreateChat();
  const { apps, refreshApps } = useApps();
  const { selectedMode } = useChatModeSelection();
  const { selectChatFrom } = useSelectChat();
  const { streamMessage } = useChatStream({ hasChatId: false });
  const sendToFlow = useFirstPromptSend();
  const [isCreatingProject, setCreatingProject] = useState(false);
  // The state comes too late for a second Enter in the same frame.
  const isBusy = useRef(false);

  // Takes a snapshot of the composer, so later edits do not change what is being sent.
  const readPayload = (): FirstPromptPayload => {
    // A question counts as an explicit choice of mode even when the home mode atom is empty.
    const isQuestion = selectedMode === "ask";
    // A question needs no app of its own.
    const app =
      store.get(homeSelectedAppAtom) ??
      (isQuestion ? apps.find((one) => one.isDefaultChatProject) : undefined);
    return {
      prompt: store.get(homeChatInputValueAtom).trim(),
      attachments: readDraftAttachments(store, null),
      selectedApp: app && { id: app.id, name: app.name },
      chatMode: selectedMode,
      isChatModeExplicit: isQuestion || store.get(homeChatModeAtom) !== null,
    };
  };

  // The order matters: the home draft is cleared only after the project and the chat exist, so a
  // failure before that leaves the prompt in the composer.
  const openChatProject = async ({ prompt, attachments }: FirstPromptPayload, sends: boolean) => {
    const name = chatProjectNameFromPrompt(prompt);
    const { appId } = await ipcClient.app.createChatProject({ name });
    const chatId = await createChat({ appId });
    await refreshApps();
    clearHomeDraft(store, { prompt, attachments });
    selectChatFrom("/", { chatId, appId });
    if (!sends) {
      // The name holds at most the first sentence of it.
      writeDraft(store, chatId, { text: prompt === name ? "" : prompt, attachments });
      return;
    }
    // The prompt has left the home composer by now, so the stream gets handlers that put it back
    // into the new chat's draft when it is refused.
    const recovery = restoreWhenRefused(store, chatId, { text: prompt, attachments });
    streamMessage({ chatId, prompt, attachments, ...recovery });
  };

  const submitHomePrompt = async (): Promise<void> => {
    const payload = readPayload();
    // The busy check guards both paths, but just the project path sets the flag.
    if (!hasContent(payload) || isBusy.current) return;
    const action = store.get(homeActionTypeAtom);
    if (action === "chat") {
      sendToFlow({ type: "SUBMIT", payload });
      return;
    }
    isBusy.current = true;
    setCreatingProject(true);
    try {
      await openChatProject(payload, action === "research");
    } catch (error) {
      // Picks the ending of the translation key, used when the error has no message of its own.
      const kind = action === "research" ? "research" : "chat";
      showError(errorMessage(error) || t(`composer.home.failedToCreate.${kind}`));
    } finally {
      isBusy.current = false;
      setCreatingProject(false);
    }
  };

  /** Opens the provider setup; the prompt is sent as soon as a provider is there. */
  const armForSetup = () => {
    getTelemetry().capture("home:setup-pill:click");
    // Unlike a submit, this does not ask for content first, so an empty prompt is passed on as
    // well.
    sendToFlow({ type: "ARM_FOR_SETUP", payload: readPayload() });
  };

  return { submitHomePrompt, armForSetup, isCreatingProject };
}

const maxNameLength = 60;

/** The prompt's first sentence. */
export function chatProjectNameFromPrompt(prompt: string): string {
  // Line breaks and runs of spaces become single spaces, which keeps the name on one line.
  const text = prompt.replaceAll(/\s+/g, " ").trim();
  // Falls back to the whole text when the first piece is empty, and to a fixed title when the
  // prompt is blank, as with attachments alone.
  const name =
    text.split(sentenceEnd, 1)[0]?.trim() || text || String(phrase("chat:composer.home.untitled"));
  // A name of 80 characters is cut to 57 plus the ellipsis, 58 in total; one of exactly 60 stays
  // whole. The cut can split a surrogate pair, and toWellFormed replaces the half that is left.
  return name.length > maxNameLength ? `${name.slice(0, maxNameLength - 3).toWellFormed()}…` : name;
}
