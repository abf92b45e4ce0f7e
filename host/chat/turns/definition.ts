/*
 * Sets up the machine behind each chat's turns. A new actor starts from the idle state plus the
 * stored queue, chatStreamTransition decides what an event changes, and the command runner does
 * the work with the given runTurn. Windows reach the actor through the remote part, which checks
 * the chat, the app and the sender before an event gets in.
 */
import {
  chatStreamWindowMachine,
  idleChatStreamState,
  projectChatStreamSnapshot,
} from "#bridge/shared/chat-turns/chat-stream.ts";
import type { ChatTurnIntent } from "#bridge/shared/chat-turns/intent.ts";
import { authError, ErrorKind } from "#bridge/shared/errors.ts";
import { requireChatAppId } from "#host/apps/app-records.ts";
import {
  hostHeldLifecycle,
  type MachineDefinition,
  type RemoteSender,
} from "#host/machines/definition.ts";
import type { RunChatStreamTurn } from "../stream/run-turn.ts";
import { chatStreamCommandRunner } from "./command-runner.ts";
import { assertChatAvailable } from "./holds.ts";
import { disposeChatTurnState, readTurnQueue } from "./turn-records.ts";
import { abortChatStreams } from "./running-streams.ts";
import { type ChatStreamTypes, chatStreamTransition, toQueueFields } from "./transition.ts";

const mebibyte = 1024 * 1024;

/** Runs the turns of each chat, one after the other. */
export function createChatStreamMachine(
  runTurn: RunChatStreamTurn,
): MachineDefinition<ChatStreamTypes> {
  return {
    id: chatStreamWindowMachine.id,
    host: "main",
    initialState({ chatId }) {
      assertChatAvailable(chatId);
      // The stored queue fields are spread last, so they override the idle defaults and waiting
      // prompts are there again in a new actor.
      return { ...idleChatStreamState, ...toQueueFields(readTurnQueue(chatId)) };
    },
    transition: chatStreamTransition,
    createCommandRunner: (context) => chatStreamCommandRunner(context, runTurn),
    lifecycle: {
      ...hostHeldLifecycle,
      async onDisposed({ key: { chatId } }) {
        // Resolves once the aborted turns have finished and stored their partial answers;
        // disposing of the turn state earlier would take it from under them.
        await abortChatStreams(chatId);
        disposeChatTurnState(chatId);
      },
    },
    remote: {
      ...chatStreamWindowMachine.remote,
      // Turns carry their attachments.
      maxDispatchEnvelopeBytes: 48 * mebibyte,
      maxSnapshotEnvelopeBytes: 64 * mebibyte,
      projectSnapshot: (state, { chatId }, { snapshotRevision }) =>
        projectChatStreamSnapshot(state, chatId, snapshotRevision),
      // A CANCEL names its turn by operationId, which authorizeDispatch compares, so a window with
      // an old snapshot cannot stop a later turn by mistake.
      revisionPolicy: ({ type }) =>
        type === "SUBMIT" || type === "CANCEL" ? "allow-stale" : "reject-stale",
      authorizeSubscribe({ key: { chatId } }) {
        assertChatAvailable(chatId);
        requireChatAppId(chatId);
      },
      authorizeDispatch: ({ sender, key, event, currentState }) => {
        const appId = authorizeChat(key.chatId);
        if (event.type === "SUBMIT") {
          assertOwnTurn(event.intent, key.chatId, appId, sender);
          // assertOwnTurn lets a missing origin pass, so it is filled in here, on the event
          // itself.
          event.intent.originWindowSessionId = sender.windowSessionId;
        }
        if (
          event.type === "CANCEL" &&
          currentState.active?.invocationRef.operationId !== event.invocationRef.operationId
        )
          throw authError("Cancellation does not target the active chat stream");
      },
    },
  };
}

/** Returns the chat's app. */
function authorizeChat(chatId: number): number {
  // Dispatches fail with the Auth kind, whereas a subscription fails with Precondition, which
  // tells a window that it may ask again.
  assertChatAvailable(chatId, ErrorKind.Auth);
  return requireChatAppId(chatId);
}

/** A window submits turns for the chat that it speaks to, in its own name. */
function assertOwnTurn(
  intent: ChatTurnIntent,
  chatId: number,
  appId: number,
  { windowSessionId }: RemoteSender,
): void {
  if (intent.chatId !== chatId) throw authError("Chat intent does not belong to the routed chat");
  // A missing appId counts as the chat's own: for a chat of app 7, undefined and 7 pass and 8 is
  // refused.
  if ((intent.appId ?? appId) !== appId)
    throw authError("Chat intent app does not own the routed chat");
  if ((intent.originWindowSessionId ?? windowSessionId) !== windowSessionId)
    throw authError("Chat intent origin does not match the sender");
  if (intent.owner || intent.userInputRequestId !== undefined)
    throw authError("Main-owned follow-up identity cannot be submitted by a renderer");
}
