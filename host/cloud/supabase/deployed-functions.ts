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

/** Notes those among new files. Until they are deployed, the project may serve others by their names. */
export function noteNewFunctions(project: DeployingApp, newFiles: string[]): void {
  const app = findLinked(project);
  const names = newFiles.flatMap(
    (path) => /^supabase\/functions\/([^_/][^/]*)\/index\.ts$/.exec(path)?.[1] ?? [],
  );
  const unknown = names.filter((name) => !app?.supabaseDeployedFunctions?.includes(name));
  if (!app || unknown.length === 0) return;
  const late = new Set([...(app.supabaseLateFunctions ?? []), ...unknown]);
  updateApp(app.id, { supabaseLateFunctions: [...late] });
}

/** Whether a function was new, and the project has not had it since. */
export function isNewFunction(project: DeployingApp, name: string): boolean {
  const app = findLinked(project);
  const isLate = app?.supabaseLateFunctions?.includes(name) ?? false;
  return isLate && !app?.supabaseDeployedFunctions?.includes(name);
}

/**
 * For a request that has failed. The project still serves the former code, and no later change may
 * concern these functions, so they are kept in mind. Code that Supabase refuses has to change anyway.
 */
export function noteLateFunctions(project: DeployingApp, names: string[], error: unknown): void {
  const app = findLinked(project);
  if (!app) return;
  const late = app.supabaseLateFunctions?.filter((name) => !names.includes(name)) ?? [];
  const status = statusOf(error) ?? 500;
  if (status < 500 && status !== 429) {
    updateApp(app.id, { supabaseLateFunctions: late });
    return;
  }
  // Where only the answer was lost, the project serves them.
  noteDeployedFunctions(project, names);
  updateApp(app.id, { supabaseLateFunctions: [...late, ...names] });
}

/** Nothing if the user has linked another project meanwhile. */
function findLinked({ appId, supabaseProjectId }: DeployingApp) {
  const app = findApp(appId);
  return app?.supabaseProjectId === supabaseProjectId ? app : undefined;
}
