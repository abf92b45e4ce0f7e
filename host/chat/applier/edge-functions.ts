import {
  getSupabaseFunctionName,
  isSupabaseFunctionPath,
  isSupabaseSharedModulePath,
} from "#host/cloud/supabase/function-paths.ts";
import type { SupabaseProject } from "#host/cloud/app-links.ts";
import { redeploySupabaseFunctionsForChanges } from "#host/cloud/supabase/deploy-all.ts";
import { hasEntryPoint } from "#host/cloud/supabase/function-files.ts";
import { deleteSupabaseFunction, deploySupabaseFunction } from "#host/cloud/supabase/functions.ts";
import type { ApplyReport } from "./report.ts";

interface Failure {
  type: "warning" | "error";
  message: string;
}

/**
 * Keeps a Supabase project's edge functions in step with the files that one answer changes. All of it
 * happens in `finish`: nobody should have to wait for the network to write a file. Once a
 * shared module has changed, deploys wait for the end, where each function is deployed only once. So
 * does a function that has lost a file: its other files may still import that one.
 */
export class EdgeFunctionSync {
  readonly #sharedModules = new Set<string>();
  readonly #pending = new Set<string>();
  readonly #deleted = new Set<string>();
  readonly #target;
  readonly #steps: (() => Promise<void>)[] = [];

  /** Without a project nothing happens. */
  constructor(target: { project?: SupabaseProject; appPath: string; report: ApplyReport }) {
    this.#target = target;
  }

  changed(path: string, failureMessage: string): void {
    this.#steps.push(() => this.#deploy(path, failureMessage));
  }

  /** The remote function is deleted only with its entry point. */
  removed(path: string, failure: Failure): void {
    this.#steps.push(() => this.#remove(path, failure));
  }

  async #deploy(path: string, failureMessage: string): Promise<void> {
    const { project, appPath, report } = this.#target;
    if (isSupabaseSharedModulePath(path)) this.#sharedModules.add(path);
    if (!project || !isSupabaseFunctionPath(path)) return;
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

  async #remove(path: string, failure: Failure): Promise<void> {
    const { project, appPath, report } = this.#target;
    if (isSupabaseSharedModulePath(path)) this.#sharedModules.add(path);
    if (!project || !isSupabaseFunctionPath(path)) return;
    await report.attempt(failure.type, failure.message, async () => {
      const functionName = getSupabaseFunctionName(path);
      if (hasEntryPoint(appPath, functionName)) {
        this.#pending.add(functionName);
      } else if (!this.#deleted.has(functionName)) {
        this.#pending.delete(functionName);
        this.#deleted.add(functionName);
        await deleteSupabaseFunction({ ...project, functionName });
      }
    });
  }

  async finish(): Promise<void> {
    for (const step of this.#steps) await step();
    const { project, appPath, report } = this.#target;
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
  }

  async #redeployAffected(project: SupabaseProject): Promise<void> {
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
