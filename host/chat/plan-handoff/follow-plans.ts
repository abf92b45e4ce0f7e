import {
  planHandoffActorKey,
  planHandoffWindowMachine,
} from "#bridge/shared/machines/plan-handoff.ts";
import { findChatAppId } from "#host/apps/app-records.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import { planIdOf, readPlanFile, writePlanFile } from "../plans/plan-file.ts";
import type { PlanHandoffTypes } from "./transition.ts";

const logger = createLogger("plan_handoff");

/**
 * To be called when turns with these prompts begin, are undone or come back. A plan is accepted as long
 * as there is a turn that carries it out; after its undo the user can accept it again.
 */
export async function followPlans(
  appId: number,
  type: "CARRIED_OUT" | "UNDONE",
  prompts: readonly string[],
): Promise<void> {
  try {
    for (const prompt of prompts) {
      const planId = planIdOf(prompt);
      if (planId) await followPlan(appId, type, planId);
    }
  } catch (error) {
    logger.error("Failed to store what has become of a plan:", error);
  }
}

async function followPlan(appId: number, type: "CARRIED_OUT" | "UNDONE", planId: string) {
  const sourceChatId = await writeInFolder(appId, "write-plan", async (folder) => {
    const plan = await readPlanFile(folder, planId);
    if (!plan) return 0;
    plan.meta.status = type === "UNDONE" ? "draft" : "accepted";
    await writePlanFile(folder, planId, plan);
    return Number(plan.meta.chatId);
  });
  if (findChatAppId(sourceChatId) !== appId) return;
  const key = planHandoffActorKey(sourceChatId);
  mainActorHost.ensureById<PlanHandoffTypes>(planHandoffWindowMachine.id, key).send({ type });
}
