/*
 * Connects the draft text of a chat to the editor and shows either the stop or the send button
 * beside it. Keystrokes go to the draft in the store and come back as the editor's value. The row
 * also gathers the earlier prompts of the chat for the editor's history, in a way that keeps the
 * same list while an answer streams in.
 */
import { useStore } from "jotai";
import { type ReactNode, useMemo, useState } from "react";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { useDraftText, writeDraftText } from "#ui/shared/drafts.ts";
import { writtenPromptOf } from "#bridge/shared/response-tags/attachment-tags.ts";
import { useChatMessagesSelector } from "#ui/base/data/use-chat-messages.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { Attachments } from "../attachments/use-attachments.ts";
import { ChatInputEditor } from "../editor/chat-input-editor.tsx";
import { useComposerImages } from "../images/use-composer-images.ts";
import { SendButton, StopButton } from "../send-button.tsx";

interface ChatInputRowProps {
  chatId: number;
  files: Attachments;
  isStreaming: boolean;
  /**
   * Disables the send button and explains why in its tooltip. The editor still calls onSubmit, so
   * the handler passed in has to refuse by itself.
   */
  isSendBlocked: boolean;
  disabled: boolean;
  onSubmit: () => void;
  onCancel: () => void;
  /** The voice buttons. */
  children: ReactNode;
}

/** The editor and its buttons: the only part of the composer that renders on a keystroke. */
export function ChatInputRow({
  chatId,
  files,
  isStreaming,
  isSendBlocked,
  disabled,
  onSubmit,
  onCancel,
  children,
}: ChatInputRowProps) {
  const { t } = useTranslator("chat");
  const store = useStore();
  const text = useDraftText(chatId);
  const messageHistory = useEarlierPrompts(chatId);
  const hasImages = useComposerImages(chatId).unsent().length > 0;
  // An attachment or an unsent image is enough without text, but spaces and line breaks alone are
  // not.
  const hasContent = text.trim() !== "" || files.attachments.length > 0 || hasImages;
  return (
    <ChatInputEditor
      chatId={chatId}
      value={text}
      onChange={(value) => writeDraftText(store, chatId, value)}
      onSubmit={onSubmit}
      onPaste={files.handlePaste}
      placeholder={t("askVelkrinStudioToBuild")}
      excludeCurrentApp
      disabled={disabled}
      messageHistory={messageHistory}
      className="pb-1 pl-3"
    >
      {children}
      {isStreaming ? (
        <StopButton onClick={onCancel} />
      ) : (
        <SendButton
          disabled={!hasContent || isSendBlocked}
          tooltip={isSendBlocked ? t("composer.chat.decideFirst") : undefined}
          onClick={onSubmit}
        />
      )}
    </ChatInputEditor>
  );
}

/** Newest first. It does not change with every streamed piece of an answer. */
function useEarlierPrompts(chatId: number): readonly string[] {
  // The initializer runs once per mounted row, so the selector keeps its memory between renders. A
  // selector made on each render would forget the last list.
  const [selectPrompts] = useState(createPromptSelector);
  const messages = useChatMessagesSelector(chatId, selectPrompts);
  return useMemo(() => {
    const prompts = messages.map(({ content }) => writtenPromptOf(content));
    // A set keeps the first occurrence, so reversing comes first: the prompts a, b, a become a, b,
    // with the repeated one at its latest place. Prompts left empty are dropped.
    return [...new Set(prompts.toReversed())].filter(Boolean);
  }, [messages]);
}

/**
 * Makes a selector that remembers its last result and returns that same array until the prompts
 * change.
 */
function createPromptSelector() {
  let last: readonly ChatMessage[] = [];
  return (messages: readonly ChatMessage[] = []) => {
    const prompts = messages.filter(({ role }) => role === "user");
    // Filtering makes a new array each time, so the count and the last id decide instead. A
    // streamed answer changes neither; a new prompt changes both, and another chat with as many
    // prompts still differs in the last id. Two empty lists count as equal.
    if (prompts.length !== last.length || prompts.at(-1)?.id !== last.at(-1)?.id) last = prompts;
    return last;
  };
}
