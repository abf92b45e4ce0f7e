import {
  type ChatMode,
  isSupabaseConnected,
  type UserSettings,
} from "#bridge/shared/settings-record.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { detectAppFramework, getNextMajorVersion } from "#host/apps/framework.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { neonBranchOf, type SupabaseProject, supabaseProjectOf } from "#host/cloud/app-links.ts";
import { getNeonAuthEmailPasswordConfig } from "#host/cloud/neon/auth.ts";
import { getNeonContext, neonDbClientTemplate } from "#host/cloud/neon/prompt-context.ts";
import {
  buildSupabaseClientFileContent,
  getSupabaseContext,
} from "#host/cloud/supabase/prompt-context.ts";
import { composeNeonPrompt } from "./neon-prompt.ts";
import { joinSections, promptText } from "./text.ts";

interface DatabasePromptRequest {
  app: AppRecord;
  chatMode: ChatMode;
  settings: Pick<UserSettings, "supabase">;
  isSecurityReview?: boolean;
}

/** Teaches the app's database, or how to ask for one. A review and a chat project need neither. */
export async function buildDatabasePrompt(request: DatabasePromptRequest): Promise<string> {
  const { app, chatMode, settings, isSecurityReview } = request;
  const supabase = supabaseProjectOf(app);
  if (supabase && isSupabaseConnected(settings)) return buildSupabasePrompt(supabase, request);
  if (app.neonProjectId) return buildNeonPromptForApp(request);
  if (app.type === "chat" || isSecurityReview) return "";
  const builds = chatMode === "build" || chatMode === "local-agent";
  return promptText("database/add-integration", { builds });
}

async function buildSupabasePrompt(
  project: SupabaseProject,
  { chatMode }: DatabasePromptRequest,
): Promise<string> {
  const context = getSupabaseContext(project);
  const [clientFile, known] = await Promise.all([
    buildSupabaseClientFileContent(project),
    // The agent can read the code instead.
    chatMode === "local-agent" ? context.catch(() => "") : context,
  ]);
  return joinSections(promptText("database/supabase", { CLIENT_FILE: clientFile.trim() }), known);
}

/** What Neon cannot tell us is left out: the turn can do without it. */
async function buildNeonPromptForApp({ app, chatMode }: DatabasePromptRequest): Promise<string> {
  // The app may have been moved since the turn began.
  const folder = folderOfApp(app.id);
  const branch = neonBranchOf(app);
  const isLocalAgentMode = chatMode === "local-agent";
  const [framework, nextjsMajorVersion, authConfig, context] = await Promise.all([
    detectAppFramework(folder),
    getNextMajorVersion(folder),
    branch && getNeonAuthEmailPasswordConfig(branch).catch(() => undefined),
    branch && getNeonContext(branch).catch(() => ""),
  ]);
  const prompt = composeNeonPrompt({
    clientTemplate: neonDbClientTemplate(framework),
    framework,
    nextjsMajorVersion,
    emailVerificationEnabled: authConfig?.require_email_verification ?? false,
    isLocalAgentMode,
  });
  return joinSections(prompt, context);
}
