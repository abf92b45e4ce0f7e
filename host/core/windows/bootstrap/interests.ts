/*
 * Connects a window to the fanout for an app's output or a chat's answers, and disconnects it
 * again. Attaching may hand the fanout a function for what the window should see first: the open
 * question of an app, or the stored backlog of a chat. Live events then come through the fanout,
 * not through this code.
 */
import type { ChatBacklog } from "#bridge/contracts/chat-stream.ts";
import type { AppOutputEvent } from "#bridge/contracts/misc.ts";
import { windowInfrastructureContracts } from "#bridge/contracts/window-infrastructure.ts";
import { appOutputFanout, chatChunkFanout } from "#bridge/host/payload-fanout.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";

export interface InterestServices {
  /** Absent when there is no such chat. */
  loadChatBacklog(chatId: number): Promise<ChatBacklog | undefined>;
  /** What an app's server has asked and nobody has answered. */
  findOpenQuestion(appId: number): AppOutputEvent | null;
}

/** Lets a window follow the output of an app or the answers of a chat. */
export function registerInterestHandlers({
  loadChatBacklog,
  findOpenQuestion,
}: InterestServices): void {
  const { attachInterest, detachInterest } = windowInfrastructureContracts;

  registerContractHandler(attachInterest, async ({ sender }, interest) => {
    windowRegistry.ensureRegistered(sender);
    if (interest.kind === "app-output") {
      const question = findOpenQuestion(interest.appId);
      return appOutputFanout.attach(sender.id, interest, question ? () => [question] : undefined);
    }
    const { chatId } = interest;
    return chatChunkFanout.attach(sender.id, interest, async () => {
      const backlog = await loadChatBacklog(chatId);
      // An unknown chat gives no first event, but the window is still attached.
      if (!backlog) return [];
      // Marks the backlog as made for this window: sender 7 gives window-bootstrap:7.
      const operationId = `window-bootstrap:${sender.id}`;
      const invocationRef = { kind: "chat-stream", entityKey: chatId, operationId } as const;
      return [{ chatId, invocationRef, ...backlog }];
    });
  });
  registerContractHandler(detachInterest, ({ sender }, interest) => {
    // Must choose as attaching does, or the window would stay attached.
    const fanout = interest.kind === "app-output" ? appOutputFanout : chatChunkFanout;
    fanout.detach(sender.id, interest);
  });
}
