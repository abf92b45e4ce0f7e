/*
 * Turns the user's acceptance of a plan into one ACCEPT event for the hand-off actor of the source
 * chat. The plan is hashed first, then the actor is looked up by a key made from the chat id, and
 * the event carries the request with its hash. The promise settles once the event is sent, so
 * later failures show in the actor's state and not here.
 */
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import {
  hashPlan,
  planHandoffActorKey,
  type PlanHandoffRequest,
  planHandoffWindowMachine,
} from "#bridge/shared/machines/plan-handoff.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import { planSlugForChat } from "../plans/plan-file.ts";
import type { PlanHandoffTypes } from "./transition.ts";

/** Accepts a plan in the user's name. Returns once the hand-off has begun, not when it is over. */
export async function acceptPlanHandoff({
  sender,
  ...request
}: Pick<PlanHandoffRequest, "sourceChatId" | "appId" | "acceptInNewChat" | "plan"> & {
  /** The window that follows the hand-off. */
  sender: WindowEndpoint | undefined;
}): Promise<void> {
  const planHash = await hashPlan(request.plan);
  const actor = mainActorHost.ensureById<PlanHandoffTypes>(
    planHandoffWindowMachine.id,
    planHandoffActorKey(request.sourceChatId),
  );
  // The same hash goes in as version and as hash, because the command runner refuses an intent in
  // which the two differ. Each call draws a new handoffId.
  actor.send({
    type: "ACCEPT",
    intent: {
      ...request,
      schemaVersion: 1,
      handoffId: defaultIdSource.next("plan-handoff"),
      planId: planSlugForChat(request.sourceChatId),
      planVersion: planHash,
      planHash,
      originWindowSessionId: sender && windowRegistry.sessionForWebContents(sender.id),
    },
  });
}
