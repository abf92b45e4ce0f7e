/*
 * Shows the help bot's dialog: a scrolling conversation above a text field and a send button.
 * Typed text is kept here, while the messages, the error and the streaming flag come from
 * useHelpConversation, whose ask adds a question and fills in its answer as it streams. The parent
 * owns whether the dialog is open and hears through onClose that the user wants to leave.
 */
import { type KeyboardEvent, useRef, useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { Markdown } from "#ui/kit/markdown.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { HelpBotTypingPlaceholder } from "./typing-placeholder.tsx";
import { type HelpMessage, useHelpConversation } from "./use-help-conversation.ts";

interface HelpBotChatProps {
  isOpen: boolean;
  onClose: () => void;
}

/** Questions about using the application, answered by the maker's help service. */
export function HelpBotChat({ isOpen, onClose }: HelpBotChatProps) {
  const { t } = useTranslator("home");
  const [input, setInput] = useState("");
  const { messages, error, isStreaming, ask, clear, dismissError } = useHelpConversation();
  // Trimmed once for both the button and send, so input of nothing but blanks counts as empty.
  const question = input.trim();
  const field = useRef<HTMLTextAreaElement>(null);

  // The conversation ends with the chat, but stays in sight until that has faded.
  const [wasOpen, setWasOpen] = useState(isOpen);
  // Runs during rendering, so React starts over with the new state before anything is painted and
  // the old conversation does not flash up on reopening. Without the update of wasOpen the
  // comparison would hold again and the render would repeat without end.
  if (isOpen !== wasOpen) {
    setWasOpen(isOpen);
    if (isOpen) {
      clear();
      setInput("");
    }
  }

  const send = () => {
    // Enter leads here even while the button is disabled, so the conditions are checked again;
    // text typed during an answer stays in the field.
    if (!question || isStreaming) return;
    setInput("");
    ask(question);
  };
  const sendOnEnter = (event: KeyboardEvent) => {
    // Shift with Enter is left to the field and makes a line break. Plain Enter is kept from
    // adding one, also when send refuses the question.
    if (event.key !== "Enter" || event.shiftKey) return;
    event.preventDefault();
    send();
  };

  return (
    <Dialog
      open={isOpen}
      onOpenChange={(open) => !open && onClose()}
      size="lg"
      title={t("shell.help.velkrinstudioHelpBot")}
      initialFocus={field}
      // Leaves 480 px under the title, or less in a small window.
      className="h-[calc(11.5*var(--spacing-12))]"
    >
      <div className="flex h-full flex-col gap-3">
        {error !== null && (
          <Banner variant="danger" title={t("shell.help.error")} onClose={dismissError}>
            {error}
          </Banner>
        )}
        {/* Reversed, so that it stays at the end while the answer grows. */}
        <div className="flex min-h-0 flex-1 flex-col-reverse overflow-y-auto">
          {messages.length > 0 ? (
            <Conversation messages={messages} isStreaming={isStreaming} />
          ) : (
            <EmptyState title={t("shell.help.askQuestionAboutUsing")} className="my-auto">
              {t("help.conversationLogged")}
            </EmptyState>
          )}
        </div>
        <div className="flex items-end gap-2">
          <TextArea
            ref={field}
            rows={1}
            aria-label={t("shell.help.question")}
            placeholder={t("help.typeQuestion")}
            className="max-h-xs flex-1"
            value={input}
            onChange={(event) => setInput(event.target.value)}
            onKeyDown={sendOnEnter}
          />
          <Button variant="ink" busy={isStreaming} disabled={!question} onClick={send}>
            {isStreaming ? t("help.sending") : t("help.send")}
          </Button>
        </div>
      </div>
    </Dialog>
  );
}

function Conversation({
  messages,
  isStreaming,
}: {
  messages: HelpMessage[];
  isStreaming: boolean;
}) {
  const openLink = (url: string) => void ipcClient.system.openExternalUrl(url);
  // Inside the reversed scroller the auto margin takes up the free space below, which keeps a
  // short conversation at the top.
  return (
    <div className="mb-auto flex flex-col gap-4">
      {messages.map(({ role, content }, index) => {
        // Since ask adds the question and an empty answer together, the last message is the one
        // being written: index 1 of two. The placeholder stands above it until the stream ends,
        // even once text has come.
        const isAnswering = isStreaming && index === messages.length - 1;
        if (role === "user") {
          return (
            <p
              key={index}
              className="ml-8 self-end rounded-3 bg-sunken px-3 py-2 wrap-anywhere whitespace-pre-wrap"
            >
              {content}
            </p>
          );
        }
        return (
          <div key={index} className="flex flex-col gap-2">
            {isAnswering && <HelpBotTypingPlaceholder />}
            {content && <Markdown text={content} streaming={isAnswering} onOpenLink={openLink} />}
          </div>
        );
      })}
    </div>
  );
}
