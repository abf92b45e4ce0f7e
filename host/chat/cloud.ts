import type { AppFrameworkType } from "#host/apps/framework.ts";
import type { AppRecord } from "#host/core/database/index.ts";

export interface SupabaseProject {
  supabaseProjectId: string;
  organizationSlug: string | null;
}

export interface NeonBranch {
  projectId: string;
  branchId: string;
}

/** What prompts and the applier need of Supabase and Neon. */
export interface ChatCloud {
  buildSupabaseClientFileContent(project: SupabaseProject): Promise<string>;
  getSupabaseContext(project: SupabaseProject): Promise<string>;
  executeSupabaseSql(request: SupabaseProject & { query: string }): Promise<unknown>;
  /** Returns the new file's path in the app. */
  writeSupabaseMigrationFile(appPath: string, sql: string, description?: string): Promise<string>;
  deploySupabaseFunction(
    request: SupabaseProject & { functionName: string; appPath: string },
  ): Promise<unknown>;
  deleteSupabaseFunction(request: SupabaseProject & { functionName: string }): Promise<unknown>;
  /** Deploys the pending functions and those that the shared modules affect; returns the failures. */
  redeploySupabaseFunctionsForChanges(
    request: SupabaseProject & {
      appPath: string;
      skipPruneEdgeFunctions: boolean;
      sharedModulesChanged: boolean;
      changedSharedModulePaths: string[];
      pendingFunctionDeploys: string[];
    },
  ): Promise<string[]>;

  neonDbClientTemplate(framework: AppFrameworkType | null): string;
  requiresEmailVerification(branch: NeonBranch): Promise<boolean>;
  getNeonContext(branch: NeonBranch): Promise<string>;
  executeNeonSql(request: NeonBranch & { query: string }): Promise<unknown>;
  /** Lets a later restore of the app's current version bring the database back with it. */
  storeDbTimestampAtCurrentVersion(request: { appId: number }): Promise<unknown>;
}

export function supabaseProjectOf(app: AppRecord): SupabaseProject | undefined {
  const { supabaseProjectId, supabaseOrganizationSlug: organizationSlug } = app;
  return supabaseProjectId ? { supabaseProjectId, organizationSlug } : undefined;
}

/** The active branch, else the development branch. */
export function neonBranchOf(app: AppRecord): NeonBranch | undefined {
  const branchId = app.neonActiveBranchId ?? app.neonDevelopmentBranchId;
  return app.neonProjectId && branchId ? { projectId: app.neonProjectId, branchId } : undefined;
}
