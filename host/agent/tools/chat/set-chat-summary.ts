import { eq } from "drizzle-orm";
import { z } from "zod";
import { chats, db } from "#host/core/database/index.ts";
import { defineTool } from "../../tool-set/tool.ts";

export const setChatSummaryTool = defineTool({
  name: "set_chat_summary",
  description: "Set this chat's title/summary. Call once, early in the turn.",
  input: z.object({ summary: z.string().describe("A short title for the chat.") }),
  failure: () => "Error setting chat summary",
  run({ summary }, { chatId }) {
    db.update(chats).set({ title: summary }).where(eq(chats.id, chatId)).run();
    return "Set chat summary.";
  },
});
