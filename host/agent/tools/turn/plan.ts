import { z } from "zod";
import { planEvents } from "#bridge/contracts/plan.ts";
import { safeSend } from "#bridge/host/broadcast.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { acceptPlanHandoff } from "#host/chat/plan-handoff/accept.ts";
import { planSlugForChat, readPlanFile, writeChatPlanFile } from "#host/chat/plans/plan-file.ts";
import type { TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import { defineTool } from "../../tool-set/tool.ts";

/** As the plan's file stores it: a window compares the plan that it shows with the saved one. */
const oneLine = z.string().overwrite((text) => text.replace(/\s+/g, " ").trim());

export const createWritePlanTool = (turn: TurnToolContext) =>
  defineTool({
    name: "write_plan",
    effect: "reads",
    description:
      "Present the implementation plan to the user, or replace it with an updated one. Always send the whole plan.",
    input: z.object({
      title: oneLine.min(1).describe("A short title."),
      summary: oneLine.describe("What will be built, in one or two sentences.").optional(),
      plan: z.string().trim().min(1).describe("The whole plan, as Markdown."),
    }),
    failure: () => "Error writing plan",
    async run({ title, plan, ...input }, { appId, chatId, sender }) {
      const summary = input.summary || undefined;
      const draft = { chatId, title, summary, content: plan, status: "draft" } as const;
      await writeChatPlanFile(appId, draft);
      safeSend(sender, planEvents.update.channel, { chatId, title, summary, plan });
      turn.writeTag(formatResponseTag("write-plan", { title, summary, complete: "true" }));
      return "The plan is shown to the user. Wait for their feedback or acceptance.";
    },
  });

export const createExitPlanTool = (turn: TurnToolContext) =>
  defineTool({
    name: "exit_plan",
    effect: "reads",
    description:
      "Leave plan mode and start the implementation. Call this only after the user has explicitly accepted the plan.",
    input: z.object({
      confirmation: z.boolean().describe("True when the user has accepted the plan."),
    }),
    failure: () => "Error exiting plan mode",
    async run({ confirmation }, { inFolder, appId, chatId, sender }) {
      if (!confirmation)
        return "Still in plan mode. Call exit_plan with confirmation true once the user accepts the plan.";
      const saved = await inFolder((folder) => readPlanFile(folder, planSlugForChat(chatId)));
      if (!saved) throw new Error("There is no plan yet. Present one with write_plan first.");
      const { title = "", summary } = saved.meta;
      await acceptPlanHandoff({
        sourceChatId: chatId,
        appId,
        plan: { title, ...(summary ? { summary } : {}), content: saved.content },
        acceptInNewChat: turn.planAcceptInNewChat,
        sender,
      });
      turn.writeTag(formatResponseTag("exit-plan"));
      safeSend(sender, planEvents.exit.channel, { chatId, appId });
      turn.endTurn();
      return "The plan is accepted; its implementation starts next.";
    },
  });
