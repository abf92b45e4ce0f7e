import { findApp, updateApp } from "#host/apps/app-records.ts";
import type { SupabaseProject } from "../app-links.ts";
import { statusOf } from "../rate-limit.ts";

/** An app on a Supabase project. */
export interface DeployingApp extends SupabaseProject {
  appId: number;
}

/** A project may serve functions that an app never had, so each app keeps in mind what is its own. */
export function noteDeployedFunctions(project: DeployingApp, names: string[]): void {
  const app = findLinked(project);
  if (!app) return;
  const deployed = new Set([...(app.supabaseDeployedFunctions ?? []), ...names]);
  const late = app.supabaseLateFunctions?.filter((name) => !names.includes(name));
  updateApp(app.id, { supabaseDeployedFunctions: [...deployed], supabaseLateFunctions: late });
}

/**
 * For a request that has failed. The project still serves the former code, and no later change may
 * concern these functions, so they are kept in mind. Code that Supabase refuses has to change anyway.
 */
export function noteLateFunctions(project: DeployingApp, names: string[], error: unknown): void {
  const app = findLinked(project);
  const status = statusOf(error) ?? 500;
  if (!app || (status < 500 && status !== 429)) return;
  const late = new Set([...(app.supabaseLateFunctions ?? []), ...names]);
  updateApp(app.id, { supabaseLateFunctions: [...late] });
}

/** Nothing if the user has linked another project meanwhile. */
function findLinked({ appId, supabaseProjectId }: DeployingApp) {
  const app = findApp(appId);
  return app?.supabaseProjectId === supabaseProjectId ? app : undefined;
}
