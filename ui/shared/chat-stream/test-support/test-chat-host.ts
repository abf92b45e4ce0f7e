/*
 * Plays the host of chat turns for tests. Each chat starts from a snapshot of the idle state, a
 * test publishes changes to it, and the events that windows dispatched can be read back as
 * intents.
 */
import {
  type ChatStreamIntent,
  type ChatStreamSnapshot,
  chatStreamWindowMachine,
  idleChatStreamState,
  projectChatStreamSnapshot,
} from "#bridge/shared/chat-turns/chat-stream.ts";
import { remoteProtocolVersion } from "#bridge/shared/remote-protocol/records.ts";
import { TestMachineHost } from "#ui/machines/test-support/test-machine-host.ts";

/** A host whose chats do as the test says. */
export class ChatHost extends TestMachineHost<ChatStreamSnapshot> {
  constructor() {
    // The cast relies on keys that carry a `chatId`, the shape that `chatAddress` builds too.
    super((key) =>
      projectChatStreamSnapshot(idleChatStreamState, (key as { chatId: number }).chatId, 0),
    );
  }

  /** The intents of a window, oldest first. */
  intents(): ChatStreamIntent[] {
    return this.dispatched.map(({ encodedEvent }) => encodedEvent as ChatStreamIntent);
  }

  publish(change: Partial<ChatStreamSnapshot>, chatId = 7): void {
    this.change(chatAddress(chatId), () => change);
  }
}

const chatAddress = (chatId: number) => ({
  protocolVersion: remoteProtocolVersion,
  machineId: chatStreamWindowMachine.id,
  encodedKey: { chatId },
});
