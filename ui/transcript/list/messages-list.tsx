import { MarkdownText } from "#ui/shared/markdown-text.tsx";
import { useChatMessages } from "#ui/shell/data/use-chat-messages.ts";

export function MessagesList({ chatId }: { chatId: number | null }) {
  const messages = useChatMessages(chatId);
  return (
    <div data-testid="messages-list" className="flex min-h-0 flex-1 flex-col-reverse overflow-auto">
      <div className="mx-auto flex w-full max-w-2xl flex-col gap-4 p-3">
        {messages.map(({ id, content }) => (
          <MarkdownText key={id} text={content} />
        ))}
      </div>
    </div>
  );
}
