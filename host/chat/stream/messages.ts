import type { ModelMessage, UserModelMessage } from "ai";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { ENGINE_NAME } from "#host/models/gateway/access.ts";
import { loadMessagesSinceCompaction } from "../compaction/messages.ts";
import {
  compactEarlierToolResults,
  formatChatTranscript,
  limitHistoryToRecentTurns,
  omitStalePageSnapshots,
} from "../history/shaping.ts";
import { buildAiMessagesJson } from "../history/stored-messages.ts";
import { stripThinkingAndProblemReports, stripVelkrinTags } from "../history/text.ts";
import { formatMentionedApps, type MentionedAppCodebase } from "../mentions/apps.ts";
import { isToolCallingMode } from "../records/chat-mode.ts";
import { messagesOf } from "../records/load-messages.ts";
import { buildUserMessage } from "./input/presentation.ts";
import { type Turn, updateMessage } from "./turn.ts";

/** Begins the prompt that asks for a summary of another chat, whose id follows. */
export const CHAT_SUMMARY_COMMAND = "Summarize from chat-id=";

const defaultEarlierTurns = 3;
const economyEarlierTurns = 2;
const deepContextEarlierTurns = 200;

interface MessageSources {
  isDeepContext: boolean;
  /** Absent when the model receives the files in another way. */
  codebase: string | undefined;
  mentionedApps: MentionedAppCodebase[];
}

/** The conversation that the model continues; it ends with the turn's own message. */
export async function buildTurnMessages(
  turn: Turn,
  { isDeepContext, codebase, mentionedApps }: MessageSources,
): Promise<ModelMessage[]> {
  const { mode, input, request } = turn;
  if (request.prompt.startsWith(CHAT_SUMMARY_COMMAND)) {
    const chatId = Number.parseInt(request.prompt.slice(CHAT_SUMMARY_COMMAND.length), 10);
    const transcript = formatChatTranscript(messagesOf(chatId));
    return [{ role: "user", content: `Summarize the following chat: ${transcript}` }];
  }

  const clean = (text: string) => {
    const stripped = stripThinkingAndProblemReports(text);
    return mode === "ask" ? stripVelkrinTags(stripped) : stripped;
  };
  const own: UserModelMessage = await turn.inFolder((folder) =>
    buildUserMessage(clean(input.prompt), { folder, attachments: input.attachments }, mode),
  );
  if (isToolCallingMode(mode))
    updateMessage(turn.userMessageId, { aiMessagesJson: buildAiMessagesJson([own]) ?? null });

  const turns = earlierTurns(turn.settings, isDeepContext) + 1;
  const recent = limitHistoryToRecentTurns(loadMessagesSinceCompaction(turn.chatId), turns);
  const history = compactEarlierToolResults(omitStalePageSnapshots(recent)).map(
    ({ id, role, content, sourceCommitHash, commitHash }): ModelMessage => ({
      ...(id === turn.userMessageId ? own : { role, content: clean(content) }),
      providerOptions: { [ENGINE_NAME]: { sourceCommitHash, commitHash } },
    }),
  );
  return [
    ...(codebase === undefined
      ? []
      : exchange(`This is my codebase. ${codebase}`, "OK, got it. I'm ready to help")),
    ...(mentionedApps.length === 0 ? [] : exchange(referencedAppsPrompt(mentionedApps), "OK.")),
    ...history,
  ];
}

function earlierTurns(settings: UserSettings, isDeepContext: boolean): number {
  if (isDeepContext) return deepContextEarlierTurns;
  const turns = settings.maxChatTurnsInContext || defaultEarlierTurns;
  return settings.economyMode ? Math.min(turns, economyEarlierTurns) : turns;
}

function referencedAppsPrompt(apps: MentionedAppCodebase[]): string {
  const note =
    "These are the other apps that I've mentioned in my prompt. These other apps' codebases are READ-ONLY.";
  return `\n# Referenced Apps\n\n${note}\n\n${formatMentionedApps(apps)}\n`;
}

function exchange(prompt: string, reply: string): ModelMessage[] {
  return [
    { role: "user", content: prompt },
    { role: "assistant", content: reply },
  ];
}
