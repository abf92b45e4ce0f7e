/*
 * Lets windows create, read, change and delete plans, which are files in the app's folder. Reads
 * go straight to the folder, while changes run inside writeInFolder, so a plan is read and
 * rewritten within one piece of work. A missing plan is an error when asked for by id, but null
 * when asked for by chat.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { planContracts, type PlanRecord } from "#bridge/contracts/plan.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { removeProjectEntry } from "#host/base/project-folder.ts";
import {
  normalizePlanStatus,
  type PlanFile,
  planFilePath,
  plansFolder,
  readPlanFile,
  writeChatPlanFile,
  writePlanFile,
} from "./plan-file.ts";

const logger = createLogger("plan_handlers");

export function registerPlanHandlers(): void {
  registerContractHandler(planContracts.createPlan, async (_event, { appId, ...plan }) => {
    // A plan made by this request counts as accepted at once, unlike one from the hand-off, which
    // is stored as a draft first.
    const id = await writeChatPlanFile(appId, { ...plan, status: "accepted" });
    logger.info("Accepted plan:", id, "for app:", appId, "with title:", plan.title);
    return id;
  });

  registerContractHandler(planContracts.getPlan, async (_event, { appId, planId }) =>
    toPlanRecord(appId, planId, await requirePlan(folderOfApp(appId), planId)),
  );

  registerContractHandler(planContracts.getPlanForChat, async (_event, { appId, chatId }) => {
    const plans = await readPlansOfChat(folderOfApp(appId), chatId);
    // ISO times sort correctly as text. A plan with neither time gets an empty string and sorts
    // first, so it is returned only when no dated plan exists.
    const changedAt = ({ meta }: PlanFile) => meta.updatedAt || meta.createdAt || "";
    const last = plans.toSorted((a, b) => changedAt(a).localeCompare(changedAt(b))).at(-1);
    return last ? toPlanRecord(appId, last.id, last, chatId) : null;
  });

  registerContractHandler(planContracts.updatePlan, async (_event, change) => {
    const { appId, id, title, summary, content } = change;
    await writeInFolder(appId, "update-plan", async (folder) => {
      const plan = await requirePlan(folder, id);
      // Only undefined means unchanged; an empty title or summary is stored as such.
      if (title !== undefined) plan.meta.title = title;
      if (summary !== undefined) plan.meta.summary = summary;
      plan.meta.updatedAt = new Date().toISOString();
      // An empty content replaces the old one too, since only a missing one falls back. The status
      // stays as it was.
      await writePlanFile(folder, id, { ...plan, content: content ?? plan.content });
    });
    logger.info("Updated plan:", id);
  });

  registerContractHandler(planContracts.deletePlan, async (_event, { appId, planId }) => {
    await writeInFolder(appId, "delete-plan", async (folder) => {
      // Checks first that the plan exists, so deleting an unknown one is reported as not found.
      await requirePlan(folder, planId);
      await removeProjectEntry(folder, planFilePath(planId));
    });
    logger.info("Deleted plan:", planId);
  });
}

async function requirePlan(folder: string, planId: string): Promise<PlanFile> {
  const plan = await readPlanFile(folder, planId);
  if (!plan) throw new VelkrinStudioError(`Plan not found: ${planId}`, ErrorKind.NotFound);
  return plan;
}

async function readPlansOfChat(folder: string, chatId: number) {
  // A folder that can't be read, as before the first plan, counts as empty.
  const names = await readdir(join(folder, plansFolder)).catch(() => []);
  const plans: (PlanFile & { id: string })[] = [];
  for (const name of names) {
    // The dash after the number matters: "chat-1-" doesn't match "chat-12-plan.md".
    if (!name.startsWith(`chat-${chatId}-`) || !name.endsWith(".md")) continue;
    const id = name.slice(0, -".md".length);
    // One unreadable file, or one whose name is no valid plan id, is logged and skipped, so the
    // chat's other plans can still be found.
    try {
      plans.push({ id, ...(await requirePlan(folder, id)) });
    } catch (error) {
      logger.warn(`Failed to read plan file ${name}:`, error);
    }
  }
  return plans;
}

/**
 * Fills the gaps of a file with few or no fields: the chat id comes from the caller if known,
 * missing times become the present, and an empty summary becomes null.
 */
function toPlanRecord(
  appId: number,
  id: string,
  { meta, content }: PlanFile,
  fallbackChatId: number | null = null,
): PlanRecord {
  const now = new Date().toISOString();
  return {
    id,
    appId,
    chatId: meta.chatId ? Number(meta.chatId) : fallbackChatId,
    title: meta.title ?? "",
    summary: meta.summary || null,
    content,
    status: normalizePlanStatus(meta.status),
    createdAt: meta.createdAt ?? now,
    updatedAt: meta.updatedAt ?? now,
  };
}
