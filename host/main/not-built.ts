// Stand-ins for the services of subsystems that do not exist yet. Each is deleted by the change
// that connects the real one.
import type { AgentServices } from "#host/agent/services.ts";
import type { AppCloud, AppWorker } from "#host/apps/services.ts";
import type { ChatCloud } from "#host/chat/cloud.ts";
import type { AccountLinks } from "#host/core/deep-links.ts";
import { notBuiltYet } from "#host/core/not-built-yet.ts";
import type { UserSettingsServices } from "#host/core/requests/user-settings.ts";
import type { VersionCloud } from "#host/versions/services.ts";

const nothing = () => {};
const done = async () => {};
const refuse = (what: string) => async () => notBuiltYet(what);
const idleWorker = (name: string): AppWorker => ({ name, close: () => ({ reopen: nothing }) });

// Cloud

export const reconcileNeonTestBranch = refuse("Leaving a test branch");

export const cloud: AppCloud = {
  deleteTestUser: async (app) => !app.supabaseTestUserId,
  deleteTestBranch: refuse("Deleting a test branch"),
};

export const chatCloud: ChatCloud = {
  buildSupabaseClientFileContent: refuse("Supabase"),
  getSupabaseContext: refuse("Supabase"),
  executeSupabaseSql: refuse("Supabase"),
  writeSupabaseMigrationFile: refuse("Supabase"),
  deploySupabaseFunction: refuse("Supabase"),
  deleteSupabaseFunction: refuse("Supabase"),
  redeploySupabaseFunctionsForChanges: refuse("Supabase"),
  neonDbClientTemplate: () => notBuiltYet("Neon"),
  requiresEmailVerification: refuse("Neon"),
  getNeonContext: refuse("Neon"),
  executeNeonSql: refuse("Neon"),
  storeDbTimestampAtCurrentVersion: refuse("Neon"),
};

export const versionCloud: VersionCloud = {
  storeDbTimestampAtCurrentVersion: refuse("Neon"),
  restoreNeonBranch: refuse("Neon"),
  deleteNeonBranch: refuse("Neon"),
  getNeonConnectionUri: refuse("Neon"),
  writeDatabaseUrlEnv: refuse("Neon"),
  setDbPushDisabledEnv: refuse("Neon"),
  formatNeonError: String,
  neonRetentionWindowText: () => null,
  deployAllSupabaseFunctions: refuse("Supabase"),
};

export const accountLinks: Omit<AccountLinks, `${string}Flow${string}`> = {
  saveNeonTokens: refuse("Connecting an account"),
  listSupabaseOrganizationsForToken: refuse("Connecting an account"),
  completeDeepLinkLogin: refuse("Pairing a phone"),
};

// Office

export const mediaGenerators: AgentServices["media"] = null;

export const imageJobs = idleWorker("image-generation");

// MCP

export const mcpClients: AgentServices["mcp"] = null;

// Missions

export const missionGate: AgentServices["missions"] = {
  blockedCategory: () => undefined,
  requestApproval: refuse("Approving a mission's action"),
};

// Browser extension

export const tessorinBridge: UserSettingsServices["tessorinBridge"] = {
  status: () => notBuiltYet("The browser extension"),
  sync: done,
};

// Relay

export const isBackgroundHostActive = () => false;
