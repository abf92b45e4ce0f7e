import { detectAppFramework } from "#host/apps/framework.ts";
import type { MentionedAppCodebase } from "../mentions/apps.ts";
import {
  buildDatabasePrompt,
  buildSecurityReviewPrompt,
  buildSystemPrompt,
  chatSummaryPrompt,
  getThemePrompt,
  readAiRules,
  type SystemPromptOptions,
} from "../prompts/index.ts";
import type { ChatServices } from "../records/services.ts";
import { attachmentInstructions } from "./input/presentation.ts";
import { CHAT_SUMMARY_COMMAND } from "./messages.ts";
import type { Turn } from "./turn.ts";

interface PromptSources {
  toolNames: string[];
  mentionedApps: MentionedAppCodebase[];
}

export async function buildTurnSystemPrompt(
  services: ChatServices,
  turn: Turn,
  sources: PromptSources,
): Promise<string> {
  const sections = await chooseSections(services, turn, sources);
  const attachments = attachmentInstructions(turn.input.attachments, turn.mode);
  return [...sections, attachments].filter(Boolean).join("\n\n");
}

async function chooseSections(
  services: ChatServices,
  turn: Turn,
  { toolNames, mentionedApps }: PromptSources,
): Promise<string[]> {
  const { app, inFolder, mode: chatMode, request, settings } = turn;
  if (request.prompt.startsWith(CHAT_SUMMARY_COMMAND)) return [chatSummaryPrompt()];

  const isSecurityReview = request.prompt.startsWith("/security-review");
  const { agent } = services;
  const database = await buildDatabasePrompt({ app, chatMode, settings, isSecurityReview });
  if (isSecurityReview) return [await inFolder(buildSecurityReviewPrompt), database];

  const isAllowed = (tool: string) => settings.agentToolConsents?.[tool] !== "never";
  const modePrompt = buildSystemPrompt({
    ...(await inFolder((appPath) => readAppPromptOptions({ app, appPath, settings }))),
    toolNames,
    chatMode,
    enableAppBlueprint: needsAppBlueprint(turn),
    codeExplorerAvailable:
      toolNames.length > 0 &&
      settings.enableCodeExplorer === true &&
      (await inFolder((folder) => agent.isCodeExplorerReady(folder))),
    historyExplorerAvailable: isAllowed("explore_chat_history"),
    restartAppToolAvailable: isAllowed("restart_app"),
    rebuildAppToolAvailable: isAllowed("rebuild_app"),
  });
  return [modePrompt, referencedAppsNote(mentionedApps), database];
}

/** What the prompt takes from the app, whatever the mode and the tools. */
export async function readAppPromptOptions({
  app,
  appPath,
  settings,
}: Pick<Turn, "app" | "settings"> & { appPath: string }): Promise<Partial<SystemPromptOptions>> {
  const [aiRules, frameworkType] = await Promise.all([
    readAiRules(appPath),
    detectAppFramework(appPath),
  ]);
  return {
    aiRules,
    frameworkType,
    appPath,
    themePrompt: getThemePrompt(app.themeId),
    hasSupabaseProject: Boolean(app.supabaseProjectId),
    testingEnabled: app.testingEnabled,
    chatProject: app.type === "chat",
    economyMode: settings.economyMode,
  };
}

export function needsAppBlueprint({ app, settings }: Turn): boolean {
  return settings.enableAppBlueprint !== false && app.needsAppBlueprint;
}

function referencedAppsNote(apps: MentionedAppCodebase[]): string {
  if (apps.length === 0) return "";
  const names = apps.map(({ appName }) => appName).join(", ");
  return (
    `# Referenced Apps\nThe user has mentioned these other apps: ${names}. Their codebases are included for reference. ` +
    "They are not part of the current app. They are read-only: do not edit their files."
  );
}
