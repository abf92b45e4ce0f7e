import { findApp, updateApp } from "#host/apps/app-records.ts";
import type { SupabaseProject } from "../app-links.ts";

/** An app on a Supabase project. */
export interface DeployingApp extends SupabaseProject {
  appId: number;
}

/** A project may serve functions that an app never had, so each app keeps in mind what is its own. */
export function noteDeployedFunctions(
  { appId, supabaseProjectId }: DeployingApp,
  names: string[],
): void {
  const app = findApp(appId);
  // The user may have linked another project meanwhile.
  if (app?.supabaseProjectId !== supabaseProjectId) return;
  const deployed = new Set([...(app.supabaseDeployedFunctions ?? []), ...names]);
  updateApp(appId, { supabaseDeployedFunctions: [...deployed] });
}
