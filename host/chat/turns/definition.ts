import {
  type ChatStreamIntent,
  type ChatStreamState,
  type ChatStreamWindowTypes,
  chatStreamWindowMachine,
  idleChatStreamState,
  projectChatStreamSnapshot,
} from "#bridge/shared/chat-turns/chat-stream.ts";
import type { ChatTurnIntent } from "#bridge/shared/chat-turns/intent.ts";
import { denial, requireChatAppId } from "#host/machines/access.ts";
import {
  hostHeldLifecycle,
  type MachineDefinition,
  type RemoteSender,
} from "#host/machines/definition.ts";
import { standIn } from "#host/machines/stand-in.ts";

interface ChatStreamTypes extends ChatStreamWindowTypes {
  state: ChatStreamState;
  event: ChatStreamIntent;
  command: never;
  outcome: never;
}

const mebibyte = 1024 * 1024;

/** Runs the turns of each chat, one after the other. */
export const chatStreamMachine: MachineDefinition<ChatStreamTypes> = {
  ...standIn,
  id: chatStreamWindowMachine.id,
  host: "main",
  initialState: () => idleChatStreamState,
  lifecycle: hostHeldLifecycle,
  remote: {
    ...chatStreamWindowMachine.remote,
    // Turns carry their attachments.
    maxDispatchEnvelopeBytes: 48 * mebibyte,
    maxSnapshotEnvelopeBytes: 64 * mebibyte,
    projectSnapshot: (state, { chatId }, { snapshotRevision }) =>
      projectChatStreamSnapshot(state, chatId, snapshotRevision),
    revisionPolicy: ({ type }) =>
      type === "SUBMIT" || type === "CANCEL" ? "allow-stale" : "reject-stale",
    authorizeSubscribe: ({ key }) => void requireChatAppId(key.chatId),
    authorizeDispatch: ({ sender, key, event, currentState }) => {
      const appId = requireChatAppId(key.chatId);
      if (event.type === "SUBMIT") {
        assertOwnTurn(event.intent, key.chatId, appId, sender);
        event.intent.originWindowSessionId = sender.windowSessionId;
      }
      if (
        event.type === "CANCEL" &&
        currentState.active?.invocationRef.operationId !== event.invocationRef.operationId
      )
        throw denial("Cancellation does not target the active chat stream");
    },
  },
};

/** A window submits turns for the chat that it speaks to, in its own name. */
function assertOwnTurn(
  intent: ChatTurnIntent,
  chatId: number,
  appId: number,
  { windowSessionId }: RemoteSender,
): void {
  if (intent.chatId !== chatId) throw denial("Chat intent does not belong to the routed chat");
  if ((intent.appId ?? appId) !== appId)
    throw denial("Chat intent app does not own the routed chat");
  if ((intent.originWindowSessionId ?? windowSessionId) !== windowSessionId)
    throw denial("Chat intent origin does not match the sender");
  if (intent.owner || intent.userInputRequestId !== undefined)
    throw denial("Main-owned follow-up identity cannot be submitted by a renderer");
}
