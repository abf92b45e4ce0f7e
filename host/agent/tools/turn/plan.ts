import { and, desc, eq, like, lt } from "drizzle-orm";
import { z } from "zod";
import { planEvents } from "#bridge/contracts/plan.ts";
import { broadcastToWindows } from "#bridge/host/broadcast.ts";
import {
  planCommentSchema,
  planCommentsField,
  putCommentsIntoPlan,
} from "#bridge/shared/plan-comments.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { RESPONSE_TAG_PREFIX } from "#bridge/shared/response-tags/vocabulary.ts";
import { acceptPlanHandoff } from "#host/chat/plan-handoff/accept.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { removeProjectEntry } from "#host/base/project-folder.ts";
import { describeMissingRows } from "#host/chat/applier/omitted-code.ts";
import { readAnswerSteps } from "#host/chat/history/answer-steps.ts";
import {
  planFilePath,
  planSlugForChat,
  readPlanFile,
  writeChatPlanFile,
} from "#host/chat/plans/plan-file.ts";
import { takeBegunTexts } from "#host/chat/records/drafts.ts";
import type { TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import { db, messages } from "#host/core/database/index.ts";
import { type AgentTool, defineTool, skipped } from "../../tool-set/tool.ts";

const log = createLogger("plan_tools");

/** As the plan's file stores it: a window compares the plan that it shows with the saved one. */
const oneLine = z.string().overwrite((text) => text.replace(/\s+/g, " ").trim());

/** The model says that the user has accepted a plan, so it must be one that he has been shown. */
export function createPlanTools(turn: TurnToolContext): AgentTool[] {
  let isNew = false;
  const onWritten = () => void (isNew = true);
  return [createWritePlanTool(turn, onWritten), createExitPlanTool(turn, () => isNew)];
}

/** The project's folder does not tell: a stranger's may hold plans, too. */
function wasPlanShownBefore(chatId: number): boolean {
  const { id, content, role } = messages;
  const ofChat = eq(messages.chatId, chatId);
  const prompt = db
    .select({ id })
    .from(messages)
    .where(and(ofChat, eq(role, "user")))
    .orderBy(desc(id))
    .get();
  const card = like(content, `%<${RESPONSE_TAG_PREFIX}write-plan %`);
  const isShown = and(ofChat, eq(role, "assistant"), card, lt(id, prompt?.id ?? 0));
  return db.select({ id }).from(messages).where(isShown).get() !== undefined;
}

const planSchema = z.object({
  title: oneLine.min(1).describe("A short title."),
  summary: oneLine.describe("What will be built, in one or two sentences.").optional(),
  plan: z.string().trim().min(1).describe("The whole plan, as Markdown."),
});
const writePlanTool = "write_plan";

async function showPlan(
  { appId, chatId }: { appId: number; chatId: number },
  { title, plan, ...input }: z.infer<typeof planSchema>,
): Promise<void> {
  const summary = input.summary || undefined;
  await writeChatPlanFile(appId, { chatId, title, summary, content: plan, status: "draft" });
  broadcastToWindows(planEvents.update.channel, { chatId, title, summary, plan });
}

/**
 * To be called once these answers have gone from a chat, or have come into it otherwise than by a turn.
 * Its plan is the one that it holds last by now. Never fails.
 */
export async function followPlansOfAnswers(
  chat: { appId: number; chatId: number },
  answers: readonly string[],
): Promise<void> {
  if (answers.flatMap(readPlans).length === 0) return;
  await showLastPlan(chat).catch((error: unknown) =>
    log.error(`The plan of chat ${chat.chatId} is not its last one:`, error),
  );
}

async function showLastPlan(chat: { appId: number; chatId: number }): Promise<void> {
  const { chatId } = chat;
  const all = db.select().from(messages).where(eq(messages.chatId, chatId)).orderBy(messages.id);
  const last = all.all().findLast(({ content }) => readPlans(content).length > 0);
  const [plan] = readPlans(last?.content ?? "").slice(-1);
  if (plan) {
    await showPlan(chat, plan);
    return;
  }
  const file = planFilePath(planSlugForChat(chatId));
  await writeInFolder(chat.appId, "delete-plan", (folder) => removeProjectEntry(folder, file));
  broadcastToWindows(planEvents.update.channel, { chatId, title: "", plan: "" });
}

const readPlans = (answer: string) =>
  readAnswerSteps(answer).flatMap((step) => {
    const isPlan = step.type === "call" && step.tool === writePlanTool && !step.hasNotBegun;
    return (isPlan && planSchema.safeParse(step.input).data) || [];
  });

const createWritePlanTool = (turn: TurnToolContext, onWritten: () => void) =>
  defineTool({
    name: writePlanTool,
    effect: "reads",
    description:
      "Present the implementation plan to the user, or replace it with an updated one. Always send the whole plan.",
    input: planSchema,
    failure: () => "Error writing plan",
    async run(plan, chat) {
      onWritten();
      const former = await chat.inFolder((folder) =>
        readPlanFile(folder, planSlugForChat(chat.chatId)),
      );
      await showPlan(chat, plan);
      const [title, summary] = [plan.title, plan.summary || undefined];
      turn.writeTag(formatResponseTag("write-plan", { title, summary, complete: "true" }));
      const loss = describeMissingRows("plan.md", former?.content ?? "", plan.plan);
      const shown = "The plan is shown to the user. Wait for their feedback or acceptance.";
      return loss ? `${shown} ${loss}` : shown;
    },
  });

/** What the user has written on the plan and not sent: who accepts it by a prompt means that, too. */
const takeComments = (chatId: number) =>
  takeBegunTexts(chatId, planCommentsField).flatMap((text) =>
    z.array(planCommentSchema).parse(JSON.parse(text)),
  );

const createExitPlanTool = (turn: TurnToolContext, isPlanNew: () => boolean) =>
  defineTool({
    name: "exit_plan",
    effect: "reads",
    mayAsk: true,
    description:
      "Leave plan mode and start the implementation. Call this only after the user has explicitly accepted the plan.",
    input: z.object({
      confirmation: z.boolean().describe("True when the user has accepted the plan."),
    }),
    failure: () => "Error exiting plan mode",
    async run({ confirmation }, { inFolder, appId, chatId, sender, ask }) {
      if (!confirmation)
        throw skipped(
          "Still in plan mode. Call exit_plan with confirmation true once the user accepts the plan.",
        );
      // Also while it is still being written: models call both tools at once.
      if (isPlanNew())
        throw skipped(
          "You have only just presented this plan. End your answer, and call exit_plan once the user has accepted it.",
        );
      const saved =
        wasPlanShownBefore(chatId) &&
        (await inFolder((folder) => readPlanFile(folder, planSlugForChat(chatId))));
      if (!saved) throw new Error("There is no plan yet. Present one with write_plan first.");
      const { title = "", summary } = saved.meta;
      // In plan mode nobody expects code to be written and run because a page says that he has agreed.
      const next = "The agent carries it out: it changes the app's files, which run at once.";
      if (turn.hasReadOthers())
        await ask({
          description: "Build what the plan says.",
          shown: { plan: title, next },
          // The permissions page lists no tool of one mode, so he could not take that back.
          evenAlways: true,
        });
      const comments = takeComments(chatId);
      const content = putCommentsIntoPlan(saved.content, comments);
      if (comments.length > 0) await showPlan({ appId, chatId }, { title, summary, plan: content });
      await acceptPlanHandoff({
        sourceChatId: chatId,
        appId,
        plan: { title, ...(summary ? { summary } : {}), content },
        acceptInNewChat: turn.planAcceptInNewChat,
        sender,
      });
      turn.writeTag(formatResponseTag("exit-plan"));
      const commentIds = comments.map(({ id }) => id);
      broadcastToWindows(planEvents.exit.channel, { chatId, appId, commentIds });
      turn.endTurn();
      return "The plan is accepted; its implementation starts next.";
    },
  });
