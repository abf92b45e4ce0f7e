import { and, asc, desc, eq } from "drizzle-orm";
import { z } from "zod";
import { clamp } from "#bridge/shared/clamp.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { defineTool } from "../../tool-set/tool.ts";

const searchedChats = 30;
const maxHits = 15;

const titleOf = (chat: { title: string | null }) => chat.title || "Untitled";
const oneLine = (text: string) => text.replace(/\s+/g, " ");

function newestChats(appId: number, limit: number) {
  return db
    .select({ id: chats.id, title: chats.title })
    .from(chats)
    .where(eq(chats.appId, appId))
    .orderBy(desc(chats.createdAt), desc(chats.id))
    .limit(limit)
    .all();
}

function messagesOf(chatId: number, order = asc) {
  return db
    .select({ role: messages.role, content: messages.content })
    .from(messages)
    .where(eq(messages.chatId, chatId))
    .orderBy(order(messages.id));
}

export const readChatTool = defineTool({
  name: "read_chat",
  description:
    "Read messages from a past chat in this project (by chat_id, or the most recent chat if omitted).",
  input: z.object({
    chat_id: z.number().describe("Chat ID to read (optional).").optional(),
    limit: z.number().describe("Maximum number of messages to return (default 20).").optional(),
  }),
  failure: () => "Error reading chat",
  run({ chat_id, limit = 20 }, { appId, chatId }) {
    const id = chat_id ?? chatId;
    const chat = db
      .select()
      .from(chats)
      .where(and(eq(chats.id, id), eq(chats.appId, appId)))
      .get();
    if (!chat) return `No chat #${id} found in this project.`;
    const first = messagesOf(id)
      .limit(clamp(Math.floor(limit), 1, 50))
      .all();
    if (first.length === 0) return `Chat #${id} ("${titleOf(chat)}") has no messages.`;
    const blocks = first.map(({ role, content }) => `[${role}] ${content.slice(0, 600)}`);
    return `Chat #${id}: ${titleOf(chat)}\n${blocks.join("\n\n")}`;
  },
});

export const searchChatsTool = defineTool({
  name: "search_chats",
  description: "Search this project's chat history by keyword.",
  input: z.object({ query: z.string().describe("Keyword or phrase to search for.") }),
  failure: () => "Error searching chats",
  run({ query }, { appId }) {
    const found = newestChats(appId, searchedChats);
    if (found.length === 0) return "No chats found for this project.";
    const lines: string[] = [];
    for (const chat of found) {
      for (const { role, content } of messagesOf(chat.id).all()) {
        const at = content.toLowerCase().indexOf(query.toLowerCase());
        if (at === -1) continue;
        const snippet = oneLine(content.slice(Math.max(0, at - 80), at + 160));
        lines.push(`- Chat #${chat.id} ("${titleOf(chat)}") [${role}]: ...${snippet}...`);
        if (lines.length === maxHits) return lines.join("\n");
      }
    }
    return lines.join("\n") || `No chat messages matched "${query}".`;
  },
});

export const exploreChatHistoryTool = defineTool({
  name: "explore_chat_history",
  description: "List recent chats in this project and their summaries/recent messages.",
  input: z.object({
    limit: z.number().describe("Number of recent chats to inspect (default 10).").optional(),
  }),
  failure: () => "Error exploring chat history",
  run({ limit = 10 }, { appId }) {
    const lines = newestChats(appId, clamp(Math.floor(limit), 1, 25)).map((chat) => {
      const lastTwo = messagesOf(chat.id, desc).limit(2).all().toReversed();
      const texts = lastTwo.map(
        ({ role, content }) => `${role}: ${oneLine(content.slice(0, 200))}`,
      );
      return `- Chat #${chat.id} "${titleOf(chat)}": ${texts.join(" | ") || "(empty)"}`;
    });
    return lines.join("\n") || "No prior chats found for this project.";
  },
});
