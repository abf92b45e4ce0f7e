import { type ChatMessage, messagesPerPage as pageSize } from "#bridge/contracts/chat.ts";
import { endsWithCancellationMarker } from "#bridge/shared/chat-turns/cancellation.ts";
import { LazyMount } from "#ui/kit/lazy-mount.tsx";
import { useChatMessages } from "#ui/base/data/use-chat-messages.ts";
import { ChatMessageView } from "../message/chat-message-view.tsx";

/** How many messages at the end are rendered at once and stay; they fill most windows. */
const eagerAtEnd = 4;

/** By message id. They outlive the list, so that a chat comes back as high as it was left. */
const measuredHeights = new Map<number, number>();

const heightOf = ({ id, content }: ChatMessage) =>
  measuredHeights.get(id) ?? Math.min(600, 60 + content.length / 4);

interface MessagePagesProps {
  chatId: number | null;
  /** The last message is being written. */
  isStreaming: boolean;
  showsAll: boolean;
}

/** Renders only the messages near the view, and of the pages far from it not even placeholders. */
export function MessagePages({ chatId, isStreaming, showsAll }: MessagePagesProps) {
  const messages = useChatMessages(chatId);
  const firstEager = showsAll ? 0 : messages.length - eagerAtEnd;
  return Array.from({ length: Math.ceil(messages.length / pageSize) }, (_, page) => {
    const from = page * pageSize;
    return (
      <LazyMount
        // Not the place: the earlier pages of a chat that opens come after the last ones.
        key={messages[from]?.id}
        eager={from + pageSize > firstEager}
        estimateHeight={() =>
          messages.slice(from, from + pageSize).reduce((sum, one) => sum + heightOf(one), 0)
        }
      >
        <Page messages={messages} isStreaming={isStreaming} from={from} firstEager={firstEager} />
      </LazyMount>
    );
  });
}

function Page({
  messages,
  isStreaming,
  from,
  firstEager,
}: {
  messages: readonly ChatMessage[];
  isStreaming: boolean;
  from: number;
  firstEager: number;
}) {
  return messages.slice(from, from + pageSize).map((message, offset) => {
    const next = messages[from + offset + 1];
    return (
      <LazyMount
        key={message.id}
        eager={from + offset >= firstEager}
        estimateHeight={() => heightOf(message)}
        onMeasure={(height) => measuredHeights.set(message.id, height)}
      >
        <ChatMessageView
          message={message}
          isLast={!next}
          isStreaming={isStreaming && !next}
          isCancelledPrompt={
            message.role === "user" &&
            next?.role === "assistant" &&
            endsWithCancellationMarker(next.content)
          }
        />
      </LazyMount>
    );
  });
}
