import { findApp } from "#host/apps/app-records.ts";
import { type EntryChange, listNew } from "#host/apps/changes/entries.ts";
import {
  getSupabaseFunctionName,
  isSupabaseFunctionPath,
  isSupabaseSharedModulePath,
} from "#host/cloud/supabase/function-paths.ts";
import { redeploySupabaseFunctionsForChanges } from "#host/cloud/supabase/deploy-all.ts";
import { type DeployingApp, noteNewFunctions } from "#host/cloud/supabase/deployed-functions.ts";
import { hasEntryPoint } from "#host/cloud/supabase/function-files.ts";
import { deploySupabaseFunction, listDeployable } from "#host/cloud/supabase/functions.ts";
import { announceLeftoverFunctions } from "#host/cloud/supabase/leftover-functions.ts";
import type { ApplyReport } from "./report.ts";

/**
 * Keeps a Supabase project's edge functions in step with the files that one answer changes, and with
 * those that could not be deployed before. All of it happens in `finish`: nobody should have to wait
 * for the network to write a file. Once a shared module has changed, deploys wait for the end, where
 * each function is deployed only once. So does a function that has lost a file: its other files may
 * still import that one.
 */
export class EdgeFunctionSync {
  readonly #sharedModules = new Set<string>();
  readonly #pending = new Set<string>();
  readonly #target;
  readonly #steps: (() => Promise<void>)[] = [];
  #hasChangedFunctions = false;

  /** Without a project nothing happens. */
  constructor(target: { project?: DeployingApp; appPath: string; report: ApplyReport }) {
    this.#target = target;
  }

  changed(path: string, failureMessage: string): void {
    this.#steps.push(() => this.#deploy(path, failureMessage));
  }

  /** Without its entry point the remote function is left over, and the user is asked about it. */
  removed(path: string): void {
    this.#steps.push(() => this.#remove(path));
  }

  async #deploy(path: string, failureMessage: string): Promise<void> {
    const { project, appPath, report } = this.#target;
    if (isSupabaseSharedModulePath(path)) this.#sharedModules.add(path);
    if (!project || !isSupabaseFunctionPath(path)) return;
    this.#hasChangedFunctions = true;
    await report.attempt("error", failureMessage, async () => {
      const functionName = getSupabaseFunctionName(path);
      if (this.#sharedModules.size > 0 || this.#pending.has(functionName))
        this.#pending.add(functionName);
      else await deploySupabaseFunction({ ...project, functionName, appPath });
    });
  }

  /** For files that are all on disk already, so that one deploy of a function covers them. */
  written(paths: string[]): void {
    const seen = new Set<string>();
    for (const path of paths) {
      const folder = path.split("/", 3).join("/");
      if (isSupabaseFunctionPath(path) && seen.has(folder)) continue;
      seen.add(folder);
      this.changed(path, `Failed to deploy Supabase function: ${path}`);
    }
  }

  async #remove(path: string): Promise<void> {
    const { project, appPath, report } = this.#target;
    if (isSupabaseSharedModulePath(path)) this.#sharedModules.add(path);
    if (!project || !isSupabaseFunctionPath(path)) return;
    this.#hasChangedFunctions = true;
    await report.attempt("warning", `Failed to update Supabase function: ${path}`, async () => {
      const functionName = getSupabaseFunctionName(path);
      if (hasEntryPoint(appPath, functionName)) this.#pending.add(functionName);
      else this.#pending.delete(functionName);
    });
  }

  /** `changes` are all that the answer has made. */
  async finish(changes: EntryChange[]): Promise<void> {
    const { project, appPath, report } = this.#target;
    const late = (project && findApp(project.appId)?.supabaseLateFunctions) ?? [];
    const present = late.filter((name) => hasEntryPoint(appPath, name));
    // An answer that changes nothing may follow a failure, but would only tell of the same one again.
    const ready =
      project && changes.length === 0 ? await listDeployable(project, present) : present;
    for (const name of ready) this.#pending.add(name);
    if (project) noteNewFunctions(project, listNew(changes));
    for (const step of this.#steps) await step();
    if (!project) return;
    if (this.#sharedModules.size > 0) {
      await this.#redeployAffected(project);
      return;
    }
    for (const functionName of this.#pending) {
      await report.attempt("error", `Failed to deploy Supabase function: ${functionName}`, () =>
        deploySupabaseFunction({ ...project, functionName, appPath }),
      );
    }
    if (this.#hasChangedFunctions) announceLeftoverFunctions();
  }

  async #redeployAffected(project: DeployingApp): Promise<void> {
    const { appPath, report } = this.#target;
    await report.attempt(
      "error",
      "Failed to redeploy Supabase functions after shared module change",
      async () => {
        const failures = await redeploySupabaseFunctionsForChanges(
          { ...project, appPath },
          {
            changedSharedModulePaths: [...this.#sharedModules],
            pendingFunctionDeploys: [...this.#pending],
          },
        );
        for (const failure of failures) {
          report.add(
            "error",
            "Failed to deploy Supabase function after shared module change",
            failure,
          );
        }
      },
    );
  }
}
