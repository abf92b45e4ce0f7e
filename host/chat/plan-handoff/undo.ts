/*
 * Finds the plans named in the prompts of undone or redone turns, rewrites each plan's stored
 * status, and then sends the event to the actor of the chat the plan came from. The file is
 * written first, one plan after the other.
 */
import {
  planHandoffActorKey,
  planHandoffWindowMachine,
} from "#bridge/shared/machines/plan-handoff.ts";
import { findChatAppId } from "#host/apps/app-records.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import type { MessageRow } from "#host/core/database/index.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import { planIdOf, readPlanFile, writePlanFile } from "../plans/plan-file.ts";
import type { PlanHandoffTypes } from "./transition.ts";

/** Lets the user accept a plan again once the turn that carried it out is undone, until a redo. */
export async function followPlansOfTurns(
  appId: number,
  type: "UNDONE" | "REDONE",
  messages: readonly MessageRow[],
): Promise<void> {
  // Messages that are no plan prompt give an empty list and drop out.
  for (const planId of messages.flatMap(({ content }) => planIdOf(content) ?? [])) {
    const sourceChatId = await writeInFolder(appId, "write-plan", async (folder) => {
      const plan = await readPlanFile(folder, planId);
      if (!plan) return 0;
      plan.meta.status = type === "UNDONE" ? "draft" : "accepted";
      await writePlanFile(folder, planId, plan);
      return Number(plan.meta.chatId);
    });
    // The chat id was read from the plan file, so it must belong to this app before its actor is
    // addressed.
    if (findChatAppId(sourceChatId) !== appId) continue;
    const key = planHandoffActorKey(sourceChatId);
    mainActorHost.ensureById<PlanHandoffTypes>(planHandoffWindowMachine.id, key).send({ type });
  }
}
