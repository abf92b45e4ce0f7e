import type { ChatBacklog } from "#bridge/contracts/chat-stream.ts";
import { windowInfrastructureContracts } from "#bridge/contracts/window-infrastructure.ts";
import { appOutputFanout, chatChunkFanout } from "#bridge/host/payload-fanout.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";

export interface InterestServices {
  /** Absent when there is no such chat. */
  loadChatBacklog(chatId: number): Promise<ChatBacklog | undefined>;
}

/** Lets a window follow the output of an app or the answers of a chat. */
export function registerInterestHandlers({ loadChatBacklog }: InterestServices): void {
  const { attachInterest, detachInterest } = windowInfrastructureContracts;

  registerContractHandler(attachInterest, async ({ sender }, interest) => {
    windowRegistry.ensureRegistered(sender);
    if (interest.kind === "app-output") return appOutputFanout.attach(sender.id, interest);
    const { chatId } = interest;
    return chatChunkFanout.attach(sender.id, interest, async () => {
      const backlog = await loadChatBacklog(chatId);
      if (!backlog) return [];
      const operationId = `window-bootstrap:${sender.id}`;
      const invocationRef = { kind: "chat-stream", entityKey: chatId, operationId } as const;
      return [{ chatId, invocationRef, ...backlog }];
    });
  });
  registerContractHandler(detachInterest, ({ sender }, interest) => {
    const fanout = interest.kind === "app-output" ? appOutputFanout : chatChunkFanout;
    fanout.detach(sender.id, interest);
  });
}
