import {
  getSupabaseFunctionName,
  isSupabaseFunctionPath,
  isSupabaseSharedModulePath,
} from "#host/cloud/supabase/function-paths.ts";
import type { SupabaseProject } from "#host/cloud/app-links.ts";
import { redeploySupabaseFunctionsForChanges } from "#host/cloud/supabase/deploy-all.ts";
import { deleteSupabaseFunction, deploySupabaseFunction } from "#host/cloud/supabase/functions.ts";
import type { ApplyReport } from "./report.ts";

/**
 * Keeps a Supabase project's edge functions in step with the files that one answer changes. Once a
 * shared module has changed, deploys wait for the end, where each function is deployed only once.
 */
export class EdgeFunctionSync {
  readonly #sharedModules = new Set<string>();
  readonly #pending = new Set<string>();
  readonly #target;

  /** Without a project nothing happens. */
  constructor(target: { project?: SupabaseProject; appPath: string; report: ApplyReport }) {
    this.#target = target;
  }

  async changed(path: string, failureMessage: string): Promise<void> {
    const { project, appPath, report } = this.#target;
    if (isSupabaseSharedModulePath(path)) this.#sharedModules.add(path);
    if (!project || !isSupabaseFunctionPath(path)) return;
    await report.attempt("error", failureMessage, async () => {
      const functionName = getSupabaseFunctionName(path);
      if (this.#sharedModules.size > 0) this.#pending.add(functionName);
      else await deploySupabaseFunction({ ...project, functionName, appPath });
    });
  }

  async removed(
    path: string,
    failure: { type: "warning" | "error"; message: string },
  ): Promise<void> {
    const { project, report } = this.#target;
    if (isSupabaseSharedModulePath(path)) this.#sharedModules.add(path);
    if (!project || !isSupabaseFunctionPath(path)) return;
    await report.attempt(failure.type, failure.message, async () =>
      deleteSupabaseFunction({ ...project, functionName: getSupabaseFunctionName(path) }),
    );
  }

  async finish(): Promise<void> {
    const { project, appPath, report } = this.#target;
    if (!project || this.#sharedModules.size === 0) return;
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
