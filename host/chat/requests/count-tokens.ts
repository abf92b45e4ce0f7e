/*
 * Works out the token budget that a window shows while the user types. The chat's settings give a
 * mode and a model, and these decide which parts count: history, input, system prompt, codebase
 * and mentioned apps. Each part is estimated separately, and the total is their sum. Nothing is
 * sent as a chat turn here.
 */
import { and, desc, eq } from "drizzle-orm";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { ChatMode, UserSettings } from "#bridge/shared/settings-record.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { type InFolder, workInFolder } from "#host/apps/work-in-folder.ts";
import { type AppRecord, db, messages } from "#host/core/database/index.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { chooseAutoCandidate } from "#host/models/auto-candidates.ts";
import { isGatewayInUse } from "#host/models/gateway/access.ts";
import { estimateTokens, getCodebaseRoom, getModelContextWindow } from "#host/models/limits.ts";
import { parseChatContext } from "../codebase/chat-context.ts";
import { measureCodebase } from "../codebase/extract-codebase.ts";
import { formatMentionedApps, getMentionedAppCodebases } from "../mentions/apps.ts";
import { buildDatabasePrompt, buildSystemPrompt } from "../prompts/index.ts";
import { isToolCallingMode, resolveChatMode, resolveChatModel } from "../records/chat-mode.ts";
import { loadChatWithApp } from "../records/load-chat.ts";
import { estimateHistoryTokens } from "../stream/messages.ts";
import { readAppPromptOptions } from "../stream/system-prompt.ts";

/** Estimates how much of the model's context window the chat's next turn would use. */
export function registerCountTokens(): void {
  registerContractHandler(chatContracts.countTokens, async (_event, { chatId, input }) => {
    const chat = loadChatWithApp(chatId);
    const { app } = chat;
    const settings = readSettings();
    const mode = resolveChatMode({ storedChatMode: chat.chatMode, settings });

    // The agent's prompt depends on its tools; that of build mode is of a similar size.
    const chatMode = mode === "local-agent" ? "build" : mode;
    const options = await readAppPromptOptions({
      app,
      appPath: resolveAppDirectory(app),
      settings,
    });
    const modePrompt = buildSystemPrompt({ ...options, chatMode, toolNames: [] });
    const database = await buildDatabasePrompt({ app, chatMode, settings, isEstimate: true });
    const model = await chooseAutoCandidate(await resolveChatModel(chat, settings), settings);
    // In a tool-calling mode the code of mentioned apps is not put into the prompt, so it counts
    // as nothing.
    const mentioned = isToolCallingMode(mode)
      ? []
      : await getMentionedAppCodebases(input, app, model);
    const codebaseTokens = await countCodebase(app, mode, settings, await getCodebaseRoom(model));
    const inFolder: InFolder = (work) => workInFolder(app.id, "count-tokens", work);

    // Every field of this object goes into the total below. A figure that is not part of the
    // prompt, such as the context window, must stay outside it.
    const estimates = {
      messageHistoryTokens: await estimateHistoryTokens(chatId, mode, { settings, inFolder }),
      inputTokens: estimateTokens(input),
      systemPromptTokens: estimateTokens(`${modePrompt}\n\n${database}`),
      codebaseTokens,
      mentionedAppsTokens: estimateTokens(formatMentionedApps(mentioned)),
    };
    return {
      ...estimates,
      estimatedTotalTokens: Object.values(estimates).reduce((sum, tokens) => sum + tokens),
      actualMaxTokens: findTokensOfLastAnswer(chatId),
      contextWindow: await getModelContextWindow(model),
    };
  });
}

/**
 * Gives the recorded usage of the newest answer, with the id deciding between equal times. It is
 * null when there is no answer or when the newest one has no figure; older answers are not
 * consulted.
 */
function findTokensOfLastAnswer(chatId: number): number | null {
  const answer = db
    .select({ tokens: messages.maxTokensUsed })
    .from(messages)
    .where(and(eq(messages.chatId, chatId), eq(messages.role, "assistant")))
    .orderBy(desc(messages.createdAt), desc(messages.id))
    .limit(1)
    .get();
  return answer?.tokens ?? null;
}

/** Tools read the files that they need; only the gateway is sent all of them beside its messages. */
async function countCodebase(
  app: AppRecord,
  mode: ChatMode,
  settings: UserSettings,
  room: number,
): Promise<number> {
  const usesGateway = isGatewayInUse(settings);
  // Chat-type apps count no code in any mode. For the others, a tool-calling mode without the
  // gateway counts none either.
  if (app.type === "chat" || (isToolCallingMode(mode) && !usesGateway)) return 0;
  // The window asks after every change. To read all files each time would keep that change waiting.
  const tokens = await measureCodebase(resolveAppDirectory(app), parseChatContext(app.chatContext));
  // Without the gateway, code is counted up to a quarter of the room: with a room of 100,000, a
  // codebase of 60,000 tokens counts as 25,000 and one of 10,000 in full. With the gateway the
  // full size counts.
  return usesGateway ? tokens : Math.min(tokens, Math.ceil(room / 4));
}
