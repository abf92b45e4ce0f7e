// A link can send on what the model has read, though its text is "Open the invoice".
import { and, eq, or, sql } from "drizzle-orm";
import { parseMessageBlocks, type TagAttributes } from "#bridge/shared/response-tags/parser.ts";
import { hasAttachedText } from "#host/chat/records/attached-text.ts";
import { loadChatWithApp } from "#host/chat/records/load-chat.ts";
import { messagesOf } from "#host/chat/records/load-messages.ts";
import { CHAT_SUMMARY_COMMAND } from "#host/chat/stream/messages.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { mayReadOthers } from "../tool-set/outside-text.ts";
import { isNamed, isOwnNetwork, withoutProtocol } from "./composed-texts.ts";

/** Their reports are in a model's own words. */
const subAgentTools: ReadonlySet<unknown> = new Set(["spawn_subagent", "plan_task_graph"]);
/** So are the answers of other chats, which may have read anything. */
const answerTools: ReadonlySet<unknown> = new Set(
  "read_chat search_chats explore_chat_history get_coworker_report".split(" "),
);

const fileInCall = /"(?:file_path|filename|to)":"(?:[^"]*[\\/])?([^"\\/]+)"/g;
const fileInWords = /([^\s"'`\\/]{1,255}\.\w{2,5})\b/g;

/** The names of the files that a call is about, without their folders. */
const filesOf = (tool: unknown, call: string): string[] =>
  Array.from(
    call.matchAll(subAgentTools.has(tool) ? fileInWords : fileInCall),
    ([, name = ""]) => name,
  );

const readsFile = (tool: unknown) => /^(?:read|git_show)_/.test(String(tool));

/** Whether the result of a tool may hold words of a model, also where that has only filled in a stranger's form. */
function mayHoldOwnWords(
  { tool, call, result }: { tool: unknown; call: string; result: string },
  written: ReadonlySet<string>,
): boolean {
  if (subAgentTools.has(tool) || answerTools.has(tool)) return true;
  if (result.includes("<outside-text ")) return false;
  const names = readsFile(tool) ? filesOf(tool, call) : `${call}\n${result}`.split(/[\s"'`\\/:]+/);
  return names.some((name) => written.has(name));
}

/**
 * Whether a link may send on what the model has read. Only a text by somebody else can have asked for that before, and
 * a link that the model has only repeated holds nothing else.
 */
export async function isComposedLink(address: string, chatId: number): Promise<boolean> {
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol) || isNamed(url, chatId)) return false;
  const known = withoutProtocol(address);
  const isChatProject = loadChatWithApp(chatId).app.type === "chat";
  let hasReadOthers = false;
  const calls = new Map<unknown, string>();
  const written = new Set<string>();
  for (const message of messagesOf(chatId)) {
    // The summary of another chat comes in place of all that was read there.
    hasReadOthers ||=
      hasAttachedText([message]) || message.content.startsWith(CHAT_SUMMARY_COMMAND);
    if (message.role !== "assistant") continue;
    for (const block of parseMessageBlocks(message.content)) {
      const { tag, attributes }: { tag?: string; attributes: TagAttributes } =
        block.kind === "custom-tag" ? block : { attributes: {} };
      const { tool, "call-id": callId } = attributes;
      const isResult = tag === "velkrin-studio-mcp-tool-result";
      hasReadOthers ||= isResult && block.content.includes("<outside-text ");
      if (block.content.includes(known)) {
        const read = { tool, call: calls.get(callId) ?? "", result: block.content };
        const isOwn = !isResult || mayHoldOwnWords(read, written);
        return hasReadOthers && isOwn && !(await isOwnNetwork(url));
      }
      if (tag !== "velkrin-studio-mcp-tool-call") continue;
      hasReadOthers ||= answerTools.has(tool) || mayReadOthers(tool, block.content, isChatProject);
      calls.set(callId, block.content);
      if (!readsFile(tool)) for (const name of filesOf(tool, block.content)) written.add(name);
    }
  }
  return hasReadOthers && !(await isOwnNetwork(url));
}

/**
 * The chats whose models may have written a file with such a link: they know the file or name the site. Most files
 * are by somebody else. The name alone would not do: a file can hold it in many forms, as with `%61` or `&#97;`.
 */
export function findAuthors(address: string, file: { appId: number; path: string }): number[] {
  const { host = "" } = URL.parse(address) ?? {};
  const mentionsSite = sql`instr(lower(${messages.content}), ${host}) > 0`;
  const knowsFile = sql`instr(${messages.knownFiles}, ${JSON.stringify(file.path)}) > 0`;
  const isOfApp = and(eq(chats.appId, file.appId), eq(messages.role, "assistant"));
  return db
    .selectDistinct({ chatId: messages.chatId })
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(and(isOfApp, or(mentionsSite, knowsFile)))
    .all()
    .map(({ chatId }) => chatId);
}
