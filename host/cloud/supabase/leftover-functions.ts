// The edge functions that an app has deployed and has no code for any more. The user decides on them.
import { existsSync } from "node:fs";
import { and, eq, ne } from "drizzle-orm";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { findApp, updateApp } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { apps, db } from "#host/core/database/index.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { gitFindOnOtherBranches } from "#host/git/blobs.ts";
import { gitCurrentBranch } from "#host/git/refs.ts";
import { supabaseProjectOf } from "../app-links.ts";
import { statusOf } from "../rate-limit.ts";
import { entryPointOf, hasEntryPoint } from "./function-files.ts";
import { deleteSupabaseFunction } from "./functions.ts";

/** Nothing if the settings say to keep them all. */
export async function listLeftoverFunctions(appId: number): Promise<string[]> {
  const app = findApp(appId);
  if (!app?.supabaseDeployedFunctions || readSettings().skipPruneEdgeFunctions) return [];
  const path = resolveAppDirectory(app);
  // An earlier version, another branch or a disk that is not there hides code that the app still has.
  const branch = existsSync(path) ? await gitCurrentBranch({ path }) : null;
  if (branch === null) return [];
  const missing = app.supabaseDeployedFunctions.filter((name) => !hasEntryPoint(path, name));
  if (missing.length === 0) return [];
  const files = missing.map(entryPointOf);
  // Such as the app of which this one is a copy: its customers may need the function.
  const others = db
    .select()
    .from(apps)
    .where(and(eq(apps.supabaseProjectId, app.supabaseProjectId ?? ""), ne(apps.id, appId)))
    .all()
    .map(resolveAppDirectory);
  const elsewhere = await gitFindOnOtherBranches({ path, branch, files });
  const inUse = (name: string) =>
    elsewhere.has(entryPointOf(name)) || others.some((folder) => hasEntryPoint(folder, name));
  return missing.filter((name) => !inUse(name));
}

/** Tells the windows to ask about what is left over now. */
export function announceLeftoverFunctions(): void {
  publishInvalidations([{ family: "provider-status", provider: "supabase" }]);
}

/** Deletes what the user has agreed to, or keeps it without asking again. */
export async function settleLeftoverFunctions({
  appId,
  names,
  keep,
}: {
  appId: number;
  names: string[];
  keep: boolean;
}): Promise<void> {
  const app = findApp(appId);
  const project = app && supabaseProjectOf(app);
  if (!project) return;
  // An undo may have brought one back since the user was asked.
  const leftover = await listLeftoverFunctions(appId);
  for (const functionName of names.filter((name) => leftover.includes(name))) {
    if (!keep) {
      await deleteSupabaseFunction({ ...project, functionName }).catch((error: unknown) => {
        if (statusOf(error) !== 404) throw error;
      });
    }
    const deployed = findApp(appId)?.supabaseDeployedFunctions ?? [];
    updateApp(appId, {
      supabaseDeployedFunctions: deployed.filter((name) => name !== functionName),
    });
  }
}
