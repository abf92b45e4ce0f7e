// What other operations use to stop the turns of a chat or an app.
import { chatActorKey, chatStreamWindowMachine } from "#bridge/shared/chat-turns/chat-stream.ts";
import {
  planHandoffActorKey,
  planHandoffWindowMachine,
} from "#bridge/shared/machines/plan-handoff.ts";
import { listChatIds } from "#host/apps/app-records.ts";
import type { AppTurns } from "#host/apps/services.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import { userInputService } from "../user-input/index.ts";
import { waitForChatActorIdle } from "./dispatch.ts";
import { holdAppStreamStarts, holdAppUnavailable, holdChatUnavailable } from "./holds.ts";
import { interruptAllChatStreams } from "./running-streams.ts";

/** Ends the chat's hand-off and its turn, and drops its queue. */
export async function settleChatActorsForDeletion(chatId: number): Promise<void> {
  await mainActorHost.entityDeleted(planHandoffWindowMachine.id, planHandoffActorKey(chatId));
  await waitForChatActorIdle(chatId, { cancelActive: true });
  await mainActorHost.entityDeleted(chatStreamWindowMachine.id, chatActorKey(chatId));
}

/** Returns whether it cancelled any turn. */
export async function waitForAppChatActorsIdle(
  appId: number,
  options: { cancelActive?: boolean; signal?: AbortSignal } = {},
): Promise<boolean> {
  options.signal?.throwIfAborted();
  const waits = listChatIds(appId).map((chatId) => waitForChatActorIdle(chatId, options));
  return (await Promise.all(waits)).includes(true);
}

/** Makes the app and all its chats unavailable until the returned function is called. */
export function beginAppChatActorMutation(appId: number): () => void {
  const chatIds = listChatIds(appId);
  const releases = [holdAppUnavailable(appId), ...chatIds.map(holdChatUnavailable)];
  return () => releases.toReversed().forEach((release) => release());
}

export const appTurns: AppTurns = {
  holdAppStreamStarts,
  holdAppUnavailable,
  holdChatUnavailable,
  waitForChatActorIdle,
  settleChatActorsForDeletion,
  settleUserInput: async (chatId) => userInputService.settleChat(chatId),
  async settleAllChats() {
    userInputService.settleAll();
    await mainActorHost.disposeMachine(planHandoffWindowMachine.id);
    await mainActorHost.disposeMachine(chatStreamWindowMachine.id);
    await interruptAllChatStreams();
  },
};
