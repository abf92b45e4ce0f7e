/*
 * Runs the composer's chat hook against a played host, in a window whose route names chat 7. One
 * test follows prompts through the checks that come before sending, the other edits a queue that
 * the host published. Both reach the hook through `current`, which is renewed after each render,
 * so values taken out of it earlier belong to an older render.
 */
import { useEffect } from "react";
import { expect, test, vi } from "vitest";
import { chatTurnLimits } from "#bridge/shared/chat-turns/request.ts";
import type { QueuedChatTurn } from "#bridge/shared/chat-turns/chat-stream.ts";
import { renderInWindow } from "#ui/base/test-support/test-window.tsx";
import { RemoteMachineProvider } from "#ui/machines/remote-machine-provider.ts";
import { ChatStreamProvider } from "./provider.ts";
import { ChatHost } from "./test-support/test-chat-host.ts";
import { decodeAttachment } from "./attachments.ts";
import { useChatStream } from "./use-chat-stream.ts";

type ChatStreamHook = ReturnType<typeof useChatStream>;

/** What the composer of chat 7 has at hand. */
async function openComposer(host: ChatHost): Promise<{ current: ChatStreamHook }> {
  const composer = {} as { current: ChatStreamHook };
  function Composer() {
    const chat = useChatStream();
    // Without a dependency list this runs after each commit, which keeps `current` at the latest
    // result of the hook.
    useEffect(() => {
      composer.current = chat;
    });
    return <p>{chat.queuedMessages.length} queued</p>;
  }
  await renderInWindow(
    () => (
      <RemoteMachineProvider connection={host}>
        <ChatStreamProvider>
          <Composer />
        </ChatStreamProvider>
      </RemoteMachineProvider>
    ),
    { path: "/chat?id=7" },
  );
  // Subscribing happens in an effect, so this waits until the view follows the chat before a test
  // publishes anything.
  await vi.waitFor(() => expect(host.countSubscriptions()).toBe(1));
  return composer;
}

test("a prompt is checked before it is sent", async () => {
  const host = new ChatHost();
  const { current: chat } = await openComposer(host);
  const shown = vi.spyOn(console, "error").mockReturnValue();
  const onSettled = vi.fn<() => void>();
  const file = { file: new File(["a"], "a.txt"), type: "chat-context" } as const;
  const longest = "x".repeat(chatTurnLimits.prompt);

  // A blank prompt without files and a missing chat both return before the check, so neither
  // settles nor shows an error.
  chat.streamMessage({ chatId: 7, prompt: " ", onSettled });
  chat.streamMessage({ chatId: null, prompt: "one", onSettled });
  expect(onSettled).not.toHaveBeenCalled();
  // One character over the limit, and below it 11 files where 10 are allowed: each is refused,
  // shows its message and settles at once without success.
  chat.streamMessage({ chatId: 7, prompt: `${longest}x`, onSettled });
  chat.streamMessage({
    chatId: 7,
    prompt: "",
    attachments: Array.from({ length: 11 }, () => file),
    onSettled,
  });
  expect(onSettled.mock.calls).toEqual([[{ success: false }], [{ success: false }]]);
  expect(shown.mock.calls).toEqual([
    ["The prompt is longer than 1,048,576 characters."],
    ["You can attach up to 10 files at a time."],
  ]);
  // `queueMessage` takes its chat from the route and reports a refusal by its result instead of a
  // callback.
  expect(chat.queueMessage({ prompt: `${longest}x` })).toBe(false);
  shown.mockRestore();

  // A prompt of exactly the limit passes, because only a greater length is refused.
  expect(chat.queueMessage({ prompt: longest })).toBe(true);
  // An empty prompt may go out when a file comes with it. With the one before, that makes the two
  // dispatched events; the refused prompts left none.
  chat.streamMessage({ chatId: 7, prompt: "", attachments: [file] });
  await vi.waitFor(() => expect(host.dispatched).toHaveLength(2));
});

test("waiting prompts can be changed with their files", async () => {
  const host = new ChatHost();
  const composer = await openComposer(host);
  const entry: QueuedChatTurn = {
    itemId: "q1",
    intentId: "q1",
    prompt: "later",
    attachments: [
      {
        name: "ä.txt",
        type: "text/plain",
        data: "data:;base64,w6Q=",
        attachmentType: "chat-context",
      },
    ],
    persistence: "main-session",
    editable: true,
    removable: true,
  };
  // The revision published here comes back as `expectedQueueRevision` in the edit below.
  host.publish({ queue: [entry], queueRevision: 3 });
  await vi.waitFor(() => expect(composer.current.queuedMessages).toHaveLength(1));
  const { queuedMessages, reorderQueuedMessages, updateQueuedMessage } = composer.current;
  const [file] = queuedMessages[0]?.attachments?.map(decodeAttachment) ?? [];
  expect(await file?.file.text()).toBe("ä");

  // Only the prompt changes, so the files go back in the encoded form in which the queue holds
  // them.
  void updateQueuedMessage("q1", { prompt: "now" });
  // The queue has one entry, so index 1 finds nothing and no reorder is dispatched.
  void reorderQueuedMessages(1, 0);
  await vi.waitFor(() => expect(host.dispatched).toHaveLength(1));
  expect(host.intents()).toMatchObject([
    {
      type: "EDIT_QUEUE_ENTRY",
      itemId: "q1",
      prompt: "now",
      attachments: entry.attachments,
      expectedQueueRevision: 3,
    },
  ]);
});
