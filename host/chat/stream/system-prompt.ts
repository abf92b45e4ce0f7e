import { detectAppFramework, hasOwnServer } from "#host/apps/framework.ts";
import {
  buildDatabasePrompt,
  buildSecurityReviewPrompt,
  buildSystemPrompt,
  chatSummaryPrompt,
  getThemePrompt,
  readAiRules,
  type SystemPromptOptions,
} from "../prompts/index.ts";
import { securityReviewCommand } from "../security/findings.ts";
import { CHAT_SUMMARY_COMMAND } from "./messages.ts";
import type { Turn } from "./turn.ts";

/** The system prompt is the same in every turn of a chat, so that providers serve it from their cache. */
export async function buildTurnSystemPrompt(
  turn: Turn,
  { toolNames, usesGateway }: Pick<SystemPromptOptions, "toolNames" | "usesGateway">,
): Promise<string> {
  const { app, inFolder, mode: chatMode, request, settings } = turn;
  if (request.prompt.startsWith(CHAT_SUMMARY_COMMAND)) return chatSummaryPrompt();

  const isSecurityReview = isSecurityReviewPrompt(request.prompt);
  const modePrompt = isSecurityReview
    ? await inFolder(buildSecurityReviewPrompt)
    : buildSystemPrompt({
        ...(await inFolder((appPath) => readAppPromptOptions({ app, appPath, settings }))),
        toolNames,
        usesGateway,
        chatMode,
      });
  const database = await buildDatabasePrompt({ app, chatMode, settings, isSecurityReview });
  return [modePrompt, database].filter(Boolean).join("\n\n");
}

export const isSecurityReviewPrompt = (prompt: string) => prompt.startsWith(securityReviewCommand);

/**
 * A summary and a review change nothing, whatever the mode. A weak model goes on with the work that it is
 * to sum up, or mends what it finds.
 */
export const onlyReads = ({ request: { prompt } }: Pick<Turn, "request">) =>
  prompt.startsWith(CHAT_SUMMARY_COMMAND) || isSecurityReviewPrompt(prompt);

/** What the prompt takes from the app, whatever the mode and the tools. */
export async function readAppPromptOptions({
  app,
  appPath,
  settings,
}: Pick<Turn, "app" | "settings"> & { appPath: string }): Promise<Partial<SystemPromptOptions>> {
  const [aiRules, frameworkType, ownServer] = await Promise.all([
    readAiRules(appPath),
    detectAppFramework(appPath),
    hasOwnServer(appPath),
  ]);
  return {
    aiRules,
    frameworkType,
    appPath,
    themePrompt: getThemePrompt(app.themeId),
    hasServer: ownServer || Boolean(app.supabaseProjectId),
    testingEnabled: app.testingEnabled,
    chatProject: app.type === "chat",
    economyMode: settings.economyMode,
  };
}

export function needsAppBlueprint({ app, settings }: Turn): boolean {
  return settings.enableAppBlueprint !== false && app.needsAppBlueprint;
}
