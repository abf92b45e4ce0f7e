// Deploys of several edge functions. One failure stops nothing: each returns the failures' texts.
import { existsSync } from "node:fs";
import { errorMessage } from "#bridge/shared/errors.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { createLogger } from "#host/base/logging.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { supabaseProjectOf } from "../app-links.ts";
import { analyzeSupabaseDeployScope } from "./dependency-analysis/analyze.ts";
import { type DeployingApp, noteNewFunctions } from "./deployed-functions.ts";
import { functionsFolderOf, hasEntryPoint, listFunctionFolders } from "./function-files.ts";
import {
  getSupabaseFunctionName,
  isSupabaseFunctionPath,
  isSupabaseSharedModulePath,
} from "./function-paths.ts";
import { activateSupabaseFunctions, deploySupabaseFunction } from "./functions.ts";
import { announceLeftoverFunctions } from "./leftover-functions.ts";

const logger = createLogger("supabase_utils");

type DeployTarget = DeployingApp & { appPath: string };

/** Deploys the pending functions and those that import one of the changed shared modules. */
export async function redeploySupabaseFunctionsForChanges(
  target: DeployTarget,
  changes: { changedSharedModulePaths: string[]; pendingFunctionDeploys: string[] },
): Promise<string[]> {
  // The analysis answers either with a list of function names or with a reason why it could not
  // narrow them down. Names from both sources may overlap, as `bundleAndActivate` drops
  // duplicates.
  const { changedSharedModulePaths, pendingFunctionDeploys } = changes;
  const { appPath } = target;
  const scope = await analyzeSupabaseDeployScope({ appPath, changedSharedModulePaths });
  if (scope.kind === "partial")
    return deploySupabaseFunctions(target, [...scope.functionNames, ...pendingFunctionDeploys]);
  // Passing no names deploys every local function with an entry point, so pending ones that have
  // code are covered without being listed.
  logger.info(`Shared module dependency analysis fell back to all functions: ${scope.reason}`);
  return deploySupabaseFunctions(target);
}

/** Deploys what a file that the user has saved belongs to. Returns a warning when that fails. */
export async function deploySavedFile(
  app: AppRecord,
  path: string,
  isNew: boolean,
): Promise<string | undefined> {
  // An app without a linked project returns the same `undefined` as a successful deploy, so saving
  // shows no warning.
  const project = supabaseProjectOf(app);
  if (!project) return undefined;
  const target = { ...project, appId: app.id, appPath: resolveAppDirectory(app) };
  // This must come before the deploy, whose name check reads this note to refuse a name that the
  // project already serves for something else.
  if (isNew) noteNewFunctions(target, [path]);
  if (isSupabaseSharedModulePath(path)) {
    const failures = await deploySupabaseFunctions(target);
    if (failures.length > 0)
      return `File saved, but some Supabase functions failed to deploy: ${failures.join(", ")}`;
  } else if (isSupabaseFunctionPath(path)) {
    try {
      // The name is worked out inside the `try`, so a path that it rejects also becomes a warning.
      // Without `bundleOnly` the deploy goes live at once and takes the queue's exclusive turn.
      await deploySupabaseFunction({ ...target, functionName: getSupabaseFunctionName(path) });
    } catch (error) {
      logger.error(`Error deploying Supabase function ${path}:`, error);
      return `File saved, but failed to deploy Supabase function: ${path}: ${errorMessage(error)}`;
    }
  }
  return undefined;
}

/** Bundles the named functions, or all, and activates them together. */
export async function deploySupabaseFunctions(
  target: DeployTarget,
  names?: string[],
): Promise<string[]> {
  const failures = await bundleAndActivate(target, names);
  announceLeftoverFunctions();
  return failures;
}

async function bundleAndActivate(target: DeployTarget, names?: string[]): Promise<string[]> {
  const { appPath } = target;
  if (!existsSync(functionsFolderOf(appPath))) return [];
  const failures: string[] = [];
  // Builds a `catch` handler that records the failure and resolves to an empty list, which lets
  // the remaining steps carry on with whatever succeeded.
  const report = (failure: string) => (error: unknown) => {
    logger.error(`${failure}:`, error);
    failures.push(`${failure}: ${errorMessage(error)}`);
    return [];
  };

  const folders: string[] = await listFunctionFolders(appPath).catch(
    report("Error reading functions directory"),
  );
  const local = folders.filter((name) => hasEntryPoint(appPath, name));
  // Names `a, b` from the analysis and `b, c` from the pending list give `a, b, c`, so no function
  // is bundled twice.
  const wanted = [...new Set(names ?? local)];
  const missing = wanted.filter((name) => !local.includes(name));
  if (missing.length > 0) {
    failures.push(
      `Requested Supabase functions do not exist locally or are missing index.ts: ${missing.join(", ")}`,
    );
  }
  const present = wanted.filter((name) => local.includes(name));
  if (present.length === 0) return failures;

  // Every deploy is requested at once and the project's queue limits how many run. Each has its
  // own `catch`, so `Promise.all` waits for them all instead of rejecting at the first failure.
  const bundling = present.map((functionName) =>
    deploySupabaseFunction({ ...target, functionName, bundleOnly: true }).catch(
      report(`Failed to bundle ${functionName}`),
    ),
  );
  // A failed bundle left an empty list in its place, which `flat` removes: `[a, [], c]` becomes
  // `[a, c]`, and those two are still activated.
  const bundles = (await Promise.all(bundling)).flat();
  if (bundles.length > 0)
    await activateSupabaseFunctions(target, bundles).catch(
      report("Failed to bulk update functions"),
    );

  return failures;
}
