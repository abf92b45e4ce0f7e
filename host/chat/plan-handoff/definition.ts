import {
  type PlanHandoffIntent,
  type PlanHandoffRequest,
  type PlanHandoffSnapshot,
  type PlanHandoffWindowTypes,
  planHandoffWindowMachine,
} from "#bridge/shared/machines/plan-handoff.ts";
import { denial, findChatAppId } from "#host/machines/access.ts";
import { hostHeldLifecycle, type MachineDefinition } from "#host/machines/definition.ts";
import { standIn } from "#host/machines/stand-in.ts";

export interface PlanHandoffState {
  intent: PlanHandoffRequest | null;
  /** The chat that carries the plan out. */
  targetChatId: number | null;
  phase: PlanHandoffSnapshot["phase"];
  failure: string | null;
}

export interface PlanHandoffTypes extends PlanHandoffWindowTypes {
  state: PlanHandoffState;
  event: PlanHandoffIntent;
  command: never;
  outcome: never;
}

/** Hands the accepted plan of each chat over to the turn that carries it out. */
export const planHandoffMachine: MachineDefinition<PlanHandoffTypes> = {
  ...standIn,
  id: planHandoffWindowMachine.id,
  host: "main",
  initialState: () => ({ intent: null, targetChatId: null, phase: "idle", failure: null }),
  lifecycle: hostHeldLifecycle,
  remote: {
    ...planHandoffWindowMachine.remote,
    projectSnapshot: ({ intent, ...shown }, { sourceChatId }, { snapshotRevision }) => ({
      ...shown,
      schemaVersion: 1,
      sourceChatId,
      revision: snapshotRevision,
      handoffId: intent?.handoffId ?? null,
      planId: intent?.planId ?? null,
    }),
    authorizeSubscribe: ({ key }) => assertPlanHandoffChat(key.sourceChatId),
    authorizeDispatch: ({ sender, key, event: { intent } }) => {
      assertPlanHandoffChat(key.sourceChatId, intent.appId);
      if (intent.sourceChatId !== key.sourceChatId)
        throw denial("Plan handoff does not belong to the routed chat");
      if ((intent.originWindowSessionId ?? sender.windowSessionId) !== sender.windowSessionId)
        throw denial("Plan handoff origin does not match the sender");
      intent.originWindowSessionId = sender.windowSessionId;
    },
  },
};

function assertPlanHandoffChat(chatId: number, appId?: number): void {
  const owner = findChatAppId(chatId);
  if (owner === undefined || (appId ?? owner) !== owner)
    throw denial("Plan handoff chat is not authorized");
}
