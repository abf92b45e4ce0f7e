/*
 * Stores a title for the current chat, passed through fitTitle first, and then announces that
 * chats have changed.
 */
import { eq } from "drizzle-orm";
import { z } from "zod";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { chats, db } from "#host/core/database/index.ts";
import { fitTitle } from "#host/chat/history/text.ts";
import { defineTool } from "../../tool-set/tool.ts";

export const setChatSummaryTool = defineTool({
  name: "set_chat_summary",
  effect: "reads",
  isEssential: true,
  offeredTo: ["main"],
  summary: "Set this chat's title/summary.",
  description:
    "Set the title of this chat: in its first turn, and later only when the whole subject has changed.",
  input: z.object({ summary: z.string().describe("A few words.") }),
  failure: () => "Error setting chat summary",
  run({ summary }, { chatId }) {
    db.update(chats)
      .set({ title: fitTitle(summary) })
      .where(eq(chats.id, chatId))
      .run();
    // Must follow the update: whoever reads the chats again on this notice would otherwise still
    // find the old title.
    publishInvalidations([{ family: "chats" }]);
    return "Set chat summary.";
  },
});
