/*
 * Binds the hand-off's transition and command runner to the main process, with one actor for each
 * source chat. It also sets what windows may see and do: they subscribe to a reduced snapshot, and
 * their events are checked against the chat in the actor's key before they count.
 */
import { authError } from "#bridge/shared/errors.ts";
import { planHandoffWindowMachine } from "#bridge/shared/machines/plan-handoff.ts";
import { findChatAppId } from "#host/apps/app-records.ts";
import { hostHeldLifecycle, type MachineDefinition } from "#host/machines/definition.ts";
import { assertChatAvailable } from "../turns/holds.ts";
import { planHandoffCommandRunner } from "./command-runner.ts";
import { planHandoffTransition, type PlanHandoffTypes } from "./transition.ts";

/** Hands the accepted plan of each chat over to the turn that carries it out. */
export const planHandoffMachine: MachineDefinition<PlanHandoffTypes> = {
  id: planHandoffWindowMachine.id,
  host: "main",
  initialState({ sourceChatId }) {
    assertChatAvailable(sourceChatId);
    return { intent: null, targetChatId: null, phase: "idle", failure: null };
  },
  transition: planHandoffTransition,
  createCommandRunner: planHandoffCommandRunner,
  lifecycle: hostHeldLifecycle,
  remote: {
    ...planHandoffWindowMachine.remote,
    // Of the intent only three ids go out, null before the first acceptance; the plan's text, the
    // app id and the origin window stay in the host.
    projectSnapshot: ({ intent, ...shown }, { sourceChatId }, { snapshotRevision }) => ({
      ...shown,
      schemaVersion: 1,
      sourceChatId,
      revision: snapshotRevision,
      handoffId: intent?.handoffId ?? null,
      planId: intent?.planId ?? null,
      planHash: intent?.planHash ?? null,
    }),
    authorizeSubscribe: ({ key }) => assertPlanHandoffChat(key.sourceChatId),
    // The intent comes from a window, so its chat must be the one in the key and its app the owner
    // of that chat.
    authorizeDispatch: ({ sender, key, event: { intent } }) => {
      assertPlanHandoffChat(key.sourceChatId, intent.appId);
      if (intent.sourceChatId !== key.sourceChatId)
        throw authError("Plan handoff does not belong to the routed chat");
      // A missing origin counts as the sender's own, but another window's is refused.
      if ((intent.originWindowSessionId ?? sender.windowSessionId) !== sender.windowSessionId)
        throw authError("Plan handoff origin does not match the sender");
      // Fills in the origin, so the command runner can present the result to the window that
      // asked.
      intent.originWindowSessionId = sender.windowSessionId;
    },
  },
};

function assertPlanHandoffChat(chatId: number, appId?: number): void {
  assertChatAvailable(chatId);
  const owner = findChatAppId(chatId);
  // Without an appId, as on subscribing, the owner is compared with itself, and only a chat
  // without an app is refused.
  if (owner === undefined || (appId ?? owner) !== owner)
    throw authError("Plan handoff chat is not authorized");
}
