import { useEffect, useRef, useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";

export interface HelpMessage {
  role: "user" | "assistant";
  content: string;
}

const refreshMs = 100;

/** The questions and answers that a help chat shows; the host remembers those of the whole page. */
export function useHelpConversation() {
  const [sessionId] = useState(() => crypto.randomUUID());
  const [messages, setMessages] = useState<HelpMessage[]>([]);
  const [error, setError] = useState<string | null>(null);
  const [isStreaming, setStreaming] = useState(false);
  const answer = useRef("");

  // Chunks come faster than it is worth rendering them.
  useEffect(() => {
    if (!isStreaming) return undefined;
    const timer = setInterval(
      () => setMessages((shown) => withAnswer(shown, answer.current)),
      refreshMs,
    );
    return () => clearInterval(timer);
  }, [isStreaming]);

  const ask = (question: string) => {
    answer.current = "";
    setError(null);
    setStreaming(true);
    setMessages((shown) => [
      ...shown,
      { role: "user", content: question },
      { role: "assistant", content: "" },
    ]);
    ipcClient.helpStream.start(
      { sessionId, message: question },
      {
        onChunk: ({ delta }) => void (answer.current += delta),
        onEnd: () => {
          setMessages((shown) => withAnswer(shown, answer.current));
          setStreaming(false);
        },
        onError: (failure) => {
          setError(failure.error);
          setStreaming(false);
          setMessages((shown) => dropEmptyAssistantTail(withAnswer(shown, answer.current)));
        },
      },
    );
  };

  /** Begins a new conversation on screen. An answer that still streams is let go unseen. */
  const clear = () => {
    setMessages([]);
    setError(null);
  };

  return { messages, error, isStreaming, ask, clear, dismissError: () => setError(null) };
}

function withAnswer(messages: HelpMessage[], content: string): HelpMessage[] {
  const last = messages.at(-1);
  if (last?.role !== "assistant" || last.content === content) return messages;
  return [...messages.slice(0, -1), { role: "assistant", content }];
}

/** An answer that never began leaves no trace. */
function dropEmptyAssistantTail(messages: HelpMessage[]): HelpMessage[] {
  const last = messages.at(-1);
  return last?.role === "assistant" && last.content === "" ? messages.slice(0, -1) : messages;
}
