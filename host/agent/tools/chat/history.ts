/*
 * Gives the model three ways into the project's chats: reading one by message number, searching
 * them all for a text, and listing the newest with their last words. Each goes through listChats,
 * which drops the chats that this chat's model may not read, and then loads messages through
 * messagesOf, which leaves out the turn in progress. Reading and searching number messages by
 * their place in that same order, so a hit's number can be given to read_chat as its start.
 */
import { and, asc, desc, eq, isNull, ne, or } from "drizzle-orm";
import { z } from "zod";
import { anyCase, findAnyCase } from "#bridge/shared/any-case.ts";
import { clamp } from "#bridge/shared/clamp.ts";
import { countOf } from "#bridge/shared/count-of.ts";
import { fitLines } from "#bridge/shared/fit-lines.ts";
import { mayReadWordsTo } from "#bridge/shared/models/providers.ts";
import { pauseWhenBusy } from "#host/base/event-loop-share.ts";
import { describeMessage } from "#host/chat/history/transcript.ts";
import { chats, contains, db, messages } from "#host/core/database/index.ts";
import { defineTool } from "../../tool-set/tool.ts";

/** A result fits into what the model is given of it. */
const maxResultLength = 7000;
const maxMessageLength = 3000;
/** This chat may be all about it, and would leave no room for the others. Its earlier ones come last. */
const maxHitsInChat = 5;

/**
 * An empty title is replaced as well as a missing one, which ?? would let through.
 */
const titleOf = (chat: { title: string | null }) => chat.title || "Untitled";
const oneLine = (text: string) => text.replace(/\s+/g, " ");

interface Turn {
  appId: number;
  chatId: number;
  requestId: string;
}

/** The newest first, without those that the model of this chat may not read. */
function listChats({ appId, chatId }: Pick<Turn, "appId" | "chatId">) {
  // The id settles the order of chats created at the same time.
  const all = db
    .select({ id: chats.id, title: chats.title, model: chats.modelSelection })
    .from(chats)
    .where(eq(chats.appId, appId))
    .orderBy(desc(chats.createdAt), desc(chats.id))
    .all();
  const reader = all.find(({ id }) => id === chatId)?.model;
  // This chat stays in whatever its model; the others are measured against that model.
  const found = all.filter(({ id, model }) => id === chatId || mayReadWordsTo(model, reader));
  const leftOut = all.length - found.length;
  const note = leftOut
    ? `\n(Left out: ${countOf(leftOut, "chat")} with a model of the user's own, which no other provider may read.)`
    : "";
  return { found, note };
}

/** Without the answer that is being written: it would tell the model that its own calls have not run. */
function messagesOf(chatId: number, requestId: string, order = asc) {
  // The test for null is needed: in SQL, null compared with an id is not true, so messages without
  // a request would vanish. The query is returned unrun, so that a caller can still add a limit.
  return db
    .select({
      role: messages.role,
      content: messages.content,
      approvalState: messages.approvalState,
    })
    .from(messages)
    .where(
      and(
        eq(messages.chatId, chatId),
        or(isNull(messages.requestId), ne(messages.requestId, requestId)),
      ),
    )
    .orderBy(order(messages.id));
}

function shorten(text: string): string {
  // A text of 3,500 characters keeps its first 3,000 and ends with "[500 more characters]".
  const rest = text.length - maxMessageLength;
  if (rest <= 0) return text;
  return `${text.slice(0, maxMessageLength)} [${rest} more characters]`;
}

export const readChatTool = defineTool({
  name: "read_chat",
  effect: "reads",
  // What was said is left out of a small window first.
  isEssential: true,
  offeredTo: ["main", "reader", "editor"],
  summary: "Read a specific past chat message and its surrounding context.",
  description: "Read the messages of this chat, or of another one of this project.",
  input: z.object({
    chat_id: z.number().describe("This chat when absent.").optional(),
    from: z.number().describe("Number of the first message.").optional(),
    limit: z.number().describe("Default 20.").optional(),
  }),
  failure: () => "Error reading chat",
  run({ chat_id, from = 1, limit = 20 }, { appId, chatId, requestId }) {
    const id = chat_id ?? chatId;
    const { found, note } = listChats({ appId, chatId });
    const chat = found.find((one) => one.id === id);
    // A chat that was left out gets the same answer as one that doesn't exist; the note is what
    // tells of the difference.
    if (!chat) return `No chat #${id} found in this project.${note}`;
    const all = messagesOf(id, requestId).all();
    if (all.length === 0) return `Chat #${id} ("${titleOf(chat)}") has no messages.`;

    // Odd numbers are brought into range instead of refused: of 12 messages, 0 starts at the
    // first, 2.7 at the second and 99 at the last.
    const start = clamp(Math.floor(from), 1, all.length) - 1;
    const blocks: string[] = [];
    let length = 0;
    for (const message of all.slice(start, start + clamp(Math.floor(limit), 1, 50))) {
      const block = `[${start + blocks.length + 1}, ${message.role}] ${shorten(describeMessage(message))}`;
      length += block.length;
      // Three messages cut at 3,000 characters don't fit: the third brings the sum above 7,000, so
      // two are shown.
      if (blocks.length > 0 && length > maxResultLength) break;
      blocks.push(block);
    }
    // Counted from what was shown, not from the limit, so messages dropped for length come next.
    // From 1 with two blocks shown, it is 3.
    const next = start + blocks.length + 1;
    if (next <= all.length)
      blocks.push(`(${all.length} messages in all. Go on with from: ${next}.)`);
    return `Chat #${id}: ${titleOf(chat)}\n${blocks.join("\n\n")}`;
  },
});

export const searchChatsTool = defineTool({
  name: "search_chats",
  effect: "reads",
  offeredTo: ["main", "reader", "editor"],
  summary: "Search this app's chat history by keyword.",
  description: "Search this project's chat history by keyword.",
  input: z.object({ query: z.string() }),
  failure: () => "Error searching chats",
  async run({ query }, call) {
    const { note } = listChats(call);
    const phrase = query.trim();
    // The whole phrase goes first, as the stricter search. Only when it finds nothing are its
    // words looked for one by one, in any order, but all in the same message.
    let lines = await findMessages([phrase], call);
    // Models also list all words that they can think of.
    if (lines.length === 0) lines = await findMessages(phrase.split(/\s+/), call);
    if (lines.length === 0) return `No chat messages matched "${query}".${note}`;
    const describeRest = (shown: number) => `(More than these ${shown} messages match.)`;
    return fitLines(lines, maxResultLength, describeRest) + note;
  },
});

/** A line for each message in which all of the texts stand, or for more than fit into a result. */
async function findMessages(texts: string[], turn: Turn): Promise<string[]> {
  const wanted = texts.map(anyCase);
  const lines: string[] = [];
  const earlier: string[] = [];
  for (const chat of listChats(turn).found) {
    // Checked between chats, so a chat is searched to its end. The hits set aside in earlier don't
    // count, and so can't keep older chats from being searched.
    if (lines.join("\n").length > maxResultLength) break;
    await pauseWhenBusy();
    const matches = texts.map((text) => contains(messages.content, text));
    const isIn = and(eq(messages.chatId, chat.id), ...matches);
    // Spares loading all messages of a chat in which the database finds no match. It doesn't leave
    // out the turn in progress, so the loop below may still find nothing.
    if (!db.select({ id: messages.id }).from(messages).where(isIn).limit(1).get()) continue;
    const ofChat: string[] = [];
    for (const [index, message] of messagesOf(chat.id, turn.requestId).all().entries()) {
      const content = anyCase(message.content);
      // The loop goes over all messages, not just the matches, because the index must be the
      // message's place in the whole chat.
      if (!wanted.every((text) => content.includes(text))) continue;
      const text = describeMessage(message);
      const at = findAnyCase(text, texts[0]!)?.start;
      // The match was in the stored content, but the snippet comes from the described text, which
      // may lack it.
      if (at === undefined) continue;
      // Without the max, a hit at 30 would start at -50, which slice counts from the end of the
      // text.
      const snippet = oneLine(text.slice(Math.max(0, at - 80), at + 160));
      const place = `Chat #${chat.id} ("${titleOf(chat)}") [${index + 1}, ${message.role}]`;
      ofChat.push(`- ${place}: ...${snippet}...`);
    }
    // The latest, which may have replaced what was said before.
    lines.push(...ofChat.slice(-maxHitsInChat));
    // Of 8 hits, the last 5 went to lines and the first 3 come here; of 4, none do.
    earlier.push(...ofChat.slice(0, -maxHitsInChat));
  }
  return [...lines, ...earlier];
}

export const exploreChatHistoryTool = defineTool({
  name: "explore_chat_history",
  effect: "reads",
  // This chat is itself among those found, so the tool needs at least one other to be of use.
  isUsable: (turn) => listChats(turn).found.length > 1,
  offeredTo: ["main", "reader", "editor"],
  summary:
    "Search prior chats for this app for relevant decisions or requirements and report a summary.",
  description: "List recent chats in this project and their summaries/recent messages.",
  input: z.object({
    limit: z.number().optional(),
  }),
  failure: () => "Error exploring chat history",
  run({ limit = 10 }, call) {
    const { found, note } = listChats(call);
    const lines = found.slice(0, clamp(Math.floor(limit), 1, 25)).map((chat) => {
      // Newest first with a limit fetches just the last two; reversing them restores the order in
      // which they were said.
      const lastTwo = messagesOf(chat.id, call.requestId, desc).limit(2).all().toReversed();
      const texts = lastTwo.map(
        (message) => `${message.role}: ${oneLine(describeMessage(message)).slice(0, 200)}`,
      );
      return `- Chat #${chat.id} "${titleOf(chat)}": ${texts.join(" | ") || "(empty)"}`;
    });
    return lines.join("\n") + note;
  },
});
