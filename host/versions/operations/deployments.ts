// Brings what runs outside this machine up to the files of another version.
import { errorMessage } from "#bridge/shared/errors.ts";
import { findApp } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { createLogger } from "#host/base/logging.ts";
import { supabaseProjectOf } from "#host/cloud/app-links.ts";
import { describeClientOfOther } from "#host/cloud/supabase/client-file.ts";
import { deploySupabaseFunctions } from "#host/cloud/supabase/deploy-all.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { syncCloudSandboxNow } from "#host/runner/cloud/sync.ts";

const log = createLogger("version_handlers");

/** Warns when the code works with another database than the connected one. */
export async function describeOtherDatabase(app: AppRecord): Promise<string | null> {
  const project = supabaseProjectOf(app);
  return project ? describeClientOfOther({ ...project, appPath: resolveAppDirectory(app) }) : null;
}

/** Returns a warning when that fails. */
export async function redeploySupabaseFunctions(app: AppRecord): Promise<string | null> {
  // Both ways of failing end in the returned text instead of an exception: functions listed as
  // failed, and an error thrown by the deployment as a whole. With failures `["a", "b"]` the
  // warning ends in "after revert: a, b"; an empty list returns null, as does an app without a
  // project.
  const project = supabaseProjectOf(app);
  if (!project) return null;
  let warning: string;
  try {
    const failures = await deploySupabaseFunctions({
      ...project,
      appId: app.id,
      appPath: resolveAppDirectory(app),
    });
    if (failures.length === 0) return null;
    warning = `Some Supabase functions failed to deploy after revert: ${failures.join(", ")}`;
  } catch (error) {
    warning = `Error re-deploying Supabase edge functions after revert: ${errorMessage(error)}`;
  }
  log.warn(warning);
  // The record is read again because `app` was loaded before the deployment and may hold an
  // outdated list. This comes after the logging, so the addition reaches the caller but not the
  // log.
  if (findApp(app.id)?.supabaseLateFunctions?.length)
    warning +=
      "\nUntil they are deployed, Supabase runs their former code. Your next prompt tries it again.";
  return warning;
}

/**
 * A rejected sync is logged and then swallowed, so a caller such as `checkoutVersion`, which has
 * already replaced the files by then, still returns its result.
 */
export async function syncCloudSandboxAfterVersionOperation(appId: number): Promise<void> {
  await syncCloudSandboxNow({ appId }).catch((error: unknown) =>
    log.warn(`Failed to sync the cloud sandbox of app ${appId}:`, error),
  );
}
