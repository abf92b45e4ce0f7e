import {
  type ChatMode,
  isSupabaseConnected,
  type UserSettings,
} from "#bridge/shared/settings-record.ts";
import { detectAppFramework, getNextMajorVersion } from "#host/apps/framework.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { type ChatCloud, neonBranchOf, type SupabaseProject, supabaseProjectOf } from "../cloud.ts";
import { composeNeonPrompt } from "./neon-prompt.ts";
import { joinSections, promptText } from "./text.ts";

interface DatabasePromptRequest {
  app: AppRecord;
  chatMode: ChatMode;
  settings: Pick<UserSettings, "supabase">;
  isSecurityReview?: boolean;
  cloud: ChatCloud;
}

/** Teaches the app's database, or how to ask for one. Empty when the turn needs neither. */
export async function buildDatabasePrompt(request: DatabasePromptRequest): Promise<string> {
  const { app, chatMode, settings, isSecurityReview } = request;
  const supabase = supabaseProjectOf(app);
  if (supabase && isSupabaseConnected(settings)) return buildSupabasePrompt(supabase, request);
  if (app.neonProjectId) return buildNeonPromptForApp(request);
  return chatMode === "local-agent" || isSecurityReview
    ? ""
    : promptText("database/add-integration");
}

async function buildSupabasePrompt(
  project: SupabaseProject,
  { chatMode, cloud }: DatabasePromptRequest,
): Promise<string> {
  const [clientFile, context] = await Promise.all([
    cloud.buildSupabaseClientFileContent(project),
    chatMode !== "local-agent" && cloud.getSupabaseContext(project),
  ]);
  return joinSections(promptText("database/supabase", { CLIENT_FILE: clientFile.trim() }), context);
}

/** What Neon cannot tell us is left out: the turn can do without it. */
async function buildNeonPromptForApp({
  app,
  chatMode,
  cloud,
}: DatabasePromptRequest): Promise<string> {
  const folder = resolveAppDirectory(app);
  const branch = neonBranchOf(app);
  const isLocalAgentMode = chatMode === "local-agent";
  const [framework, nextjsMajorVersion, emailVerificationEnabled = false, context] =
    await Promise.all([
      detectAppFramework(folder),
      getNextMajorVersion(folder),
      branch && cloud.requiresEmailVerification(branch).catch(() => false),
      branch && !isLocalAgentMode && cloud.getNeonContext(branch).catch(() => ""),
    ]);
  const prompt = composeNeonPrompt({
    clientTemplate: cloud.neonDbClientTemplate(framework),
    framework,
    nextjsMajorVersion,
    emailVerificationEnabled,
    isLocalAgentMode,
  });
  return joinSections(prompt, context);
}
