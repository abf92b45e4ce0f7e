// What an app's row says about its database. An app has Supabase or Neon, never both.
import { notFoundError, preconditionError } from "#bridge/shared/errors.ts";
import { findApp } from "#host/apps/app-records.ts";
import { type AppRecord } from "#host/core/database/index.ts";

export interface SupabaseProject {
  supabaseProjectId: string;
  /** Without one, the account's own token is used. */
  organizationSlug: string | null;
}

export interface NeonBranch {
  projectId: string;
  branchId: string;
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

export function requireApp(appId: number): AppRecord {
  const app = findApp(appId);
  if (!app) throw notFoundError(`App with ID ${appId} not found`);
  return app;
}

export function assertNoSupabaseProject(appId: number): void {
  if (!findApp(appId)?.supabaseProjectId) return;
  throw preconditionError(
    "Cannot connect Neon: this app already has a Supabase project. Disconnect Supabase first.",
  );
}

export function assertNoNeonProject(appId: number): void {
  if (!findApp(appId)?.neonProjectId) return;
  throw preconditionError("This app already has a Neon project linked. Disconnect it first.");
}
