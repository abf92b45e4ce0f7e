import type { ModelMessage, ToolSet } from "ai";
import { CACHE_MARK } from "#host/models/clients/provider-options.ts";
import {
  estimateTokens,
  getLargestContextWindow,
  getModelContextWindow,
} from "#host/models/limits.ts";
import {
  bytesPerToken,
  countTokens,
  estimateCall,
  pictureTokens,
} from "#host/models/local/window.ts";
import { markQuotes, setQuotesAside } from "#bridge/shared/outside-text.ts";
import {
  type ChatMode,
  selectSettings,
  type UserSettings,
} from "#bridge/shared/settings-record.ts";
import { readPrintedMask } from "#host/apps/env-file.ts";
import type { InFolder } from "#host/apps/work-in-folder.ts";
import type { SentCodebase } from "../codebase/sent-codebase.ts";
import { loadMessagesSinceCompaction } from "../compaction/messages.ts";
import { buildConversation, type HistoryRow, surround } from "../history/conversation.ts";
import { describeUnreportedCalls } from "../history/sub-agent-calls.ts";
import { buildAiMessagesJson } from "../history/stored-messages.ts";
import { formatTranscript } from "../history/transcript.ts";
import { formatMentionedApps, type MentionedAppCodebase } from "../mentions/apps.ts";
import { isToolCallingMode } from "../records/chat-mode.ts";
import { updateMessage } from "../records/update-message.ts";
import { readStoredPrompt } from "./input/attachments.ts";
import { buildUserMessage, inlinesTexts } from "./input/presentation.ts";
import { takesPictures } from "./refused-pictures.ts";
import type { Turn } from "./turn.ts";

/** Begins the prompt that asks for a summary of another chat, whose id follows. */
export const CHAT_SUMMARY_COMMAND = "Summarize from chat-id=";

const economyEarlierTurns = 2;
const deepContextEarlierTurns = 200;

/** In characters, for each text. With less, even dozens of them are not what fills a request. */
const leastTextRoom = 1000;

interface MessageSources {
  systemPrompt: string;
  tools: ToolSet;
  needsThoughts: boolean;
  isDeepContext: boolean;
  /** Absent when the model receives the files in another way. */
  codebase: SentCodebase | undefined;
  mentionedApps: MentionedAppCodebase[];
}

/**
 * The conversation that the model continues; it ends with the turn's own message. Of the texts that are
 * attached it holds as much as fits into the model's context window: a longer request is refused.
 */
export async function buildTurnMessages(
  turn: Turn,
  sources: MessageSources,
): Promise<ModelMessage[]> {
  const { systemPrompt, tools, codebase, isDeepContext } = sources;
  const window = await getLargestContextWindow(turn.model);
  // The codebase has been fitted as it stands. As JSON it would seem to leave no room.
  const room = window - countTokens(codebase?.codebase ?? "");
  // In halves, so that the next requests mostly begin with the same texts.
  for (let textRoom = window * bytesPerToken; ; textRoom /= 2) {
    const messages = await buildMessages(turn, sources, textRoom);
    // Of a long history the gateway chooses what fits.
    const counted = messages.slice(isDeepContext ? -1 : codebase ? 2 : 0);
    const hasFiles = counted.some(({ role, content }) => role === "user" && Array.isArray(content));
    if (!inlinesTexts(turn.mode) || !hasFiles || textRoom < leastTextRoom) return messages;
    // The results of tools make room by themselves.
    const prompt = [systemPrompt, ...counted.filter(({ role }) => role !== "tool")];
    if (estimateCall({ prompt, tools }) <= room) return messages;
  }
}

async function buildMessages(
  turn: Turn,
  { tools, needsThoughts, isDeepContext, codebase, mentionedApps }: MessageSources,
  textRoom: number,
): Promise<ModelMessage[]> {
  const { mode, input, request } = turn;
  if (request.prompt.startsWith(CHAT_SUMMARY_COMMAND)) {
    const chatId = Number.parseInt(request.prompt.slice(CHAT_SUMMARY_COMMAND.length), 10);
    const room = (await getModelContextWindow(turn.model)) / 2;
    const transcript = formatTranscript(loadMessagesSinceCompaction(chatId), room);
    return [{ role: "user", content: `Summarize the following chat: ${transcript}` }];
  }

  const own = await turn.inFolder(async (folder) =>
    buildUserMessage(
      presentWords(input.prompt, mode, await readPrintedMask(folder)),
      { folder, attachments: input.attachments, textRoom },
      mode,
    ),
  );
  if (isToolCallingMode(mode))
    updateMessage(turn.userMessageId, { aiMessagesJson: buildAiMessagesJson([own]) ?? null });

  // What differs from turn to turn is part of the newest message, and all before it stays the same.
  const changedFiles = (id: number) => codebase?.changes.get(id) ?? "";
  const news = [
    mentionedApps.length > 0 && referencedAppsPrompt(mentionedApps, codebase !== undefined),
    changedFiles(turn.userMessageId),
  ].filter(Boolean);
  // The answer may already hold a notice.
  const rows = loadMessagesSinceCompaction(turn.chatId).filter(
    ({ id }) => id !== turn.assistantMessageId,
  );
  const history = await buildHistory(rows, {
    mode,
    withPictures: takesPictures(turn),
    textRoom,
    reader: {
      hasTool: (name) => name in tools,
      writesTags: mode === "build",
      model: turn.model.name,
      needsThoughts,
    },
    maxEarlierTurns: maxEarlierTurns(turn.settings, isDeepContext),
    own: { id: turn.userMessageId, message: surround(own, news.join("\n\n"), "") },
    changedFiles,
    inFolder: turn.inFolder,
  });
  return codebase === undefined ? history : [...codebaseExchange(codebase.codebase), ...history];
}

/** The user's own words stay as they are, also tags: he may ask how his app should show the thoughts of a model. */
function presentWords(text: string, mode: ChatMode, maskPrinted: (text: string) => string): string {
  const marked = markQuotes(text, maskPrinted).trim();
  const mentionsApp = setQuotesAside(text).words.includes("@app:");
  return mentionsApp && isToolCallingMode(mode) ? `${marked}\n\n${appPathsNote(mode)}` : marked;
}

/** In build mode the files of a mentioned app come with the prompt. */
function appPathsNote(mode: ChatMode): string {
  const note =
    "`list_files`, `read_file` and `grep` take paths in a mentioned app, such as `@app:NAME/src`.";
  return mode === "local-agent" ? `${note} \`copy_file\` copies files from there.` : note;
}

type HistoryOptions = Omit<
  Parameters<typeof buildConversation>[1],
  "presentPrompt" | "describeUnreportedCalls"
> & {
  mode: ChatMode;
  withPictures: boolean;
  textRoom?: number;
  /** What the prompt of this id has told of files that had changed. */
  changedFiles?(id: number): string;
  inFolder: InFolder;
};

function buildHistory(
  rows: HistoryRow[],
  {
    mode,
    withPictures,
    textRoom = Infinity,
    changedFiles = () => "",
    inFolder,
    ...options
  }: HistoryOptions,
) {
  return inFolder(async (folder) => {
    const maskPrinted = await readPrintedMask(folder);
    return buildConversation(rows, {
      ...options,
      describeUnreportedCalls,
      async presentPrompt(stored, id) {
        const { text, attachments } = await readStoredPrompt(stored, folder);
        const files = { folder, attachments, withImages: withPictures, textRoom };
        const message = await buildUserMessage(presentWords(text, mode, maskPrinted), files, mode);
        return surround(message, changedFiles(id), "");
      },
    });
  });
}

/** How many tokens the next turn of a chat sends of what was said before. */
export async function estimateHistoryTokens(
  chatId: number,
  mode: ChatMode,
  { settings, inFolder }: Pick<Turn, "settings" | "inFolder">,
): Promise<number> {
  const rows = loadMessagesSinceCompaction(chatId);
  const last = rows.at(-1);
  if (!last) return 0;
  const next: HistoryRow = { ...last, id: -1, role: "user", content: "" };
  const usesTools = isToolCallingMode(mode);
  const history = await buildHistory([...rows, next], {
    mode,
    withPictures: true,
    reader: {
      hasTool: () => usesTools,
      writesTags: !usesTools,
      model: last.model ?? "",
      needsThoughts: false,
    },
    maxEarlierTurns: maxEarlierTurns(settings, false),
    own: { id: next.id, message: { role: "user", content: "" } },
    inFolder,
  });
  return history.reduce((sum, { content }) => sum + estimateContentTokens(content), 0);
}

function estimateContentTokens(content: ModelMessage["content"]): number {
  if (typeof content === "string") return estimateTokens(content);
  return content.reduce(
    (sum, part) =>
      sum + (part.type === "file" ? pictureTokens : estimateTokens(JSON.stringify(part))),
    0,
  );
}

export function maxEarlierTurns(settings: UserSettings, isDeepContext: boolean): number {
  if (isDeepContext) return deepContextEarlierTurns;
  const turns = settings.maxChatTurnsInContext || selectSettings.maxChatTurnsInContext.standard;
  return settings.economyMode ? Math.min(turns, economyEarlierTurns) : turns;
}

/** The gateway receives the codebases apart from the messages. */
function referencedAppsPrompt(apps: MentionedAppCodebase[], hasCodebases: boolean): string {
  const names = apps.map(({ appName }) => appName).join(", ");
  const note = `# Referenced Apps\n\nI've mentioned these other apps: ${names}. Their codebases are READ-ONLY, and only for reference.`;
  if (!hasCodebases) return note;
  return `${note} Files that are the same in this app are left out.\n\n${formatMentionedApps(apps).trim()}`;
}

function codebaseExchange(codebase: string): ModelMessage[] {
  return [
    {
      role: "user",
      content: `This is my codebase. ${codebase}`,
      providerOptions: CACHE_MARK,
    },
    { role: "assistant", content: "OK, got it. I'm ready to help" },
  ];
}
