import { errorMessage } from "#bridge/shared/errors.ts";
import type { ChangeProject, Project } from "./project.ts";

type Outcome<E> = E & { ok: boolean; error?: string };

/** Handles the entries one after the other; one that fails does not stop the others. */
export function runBatch<E, R>(
  changeProject: ChangeProject,
  { appId, entries }: { appId: number; entries: readonly E[] },
  describe: (entry: E) => R,
  work: (entry: E, project: Project) => Promise<void>,
): Promise<{ results: Outcome<R>[]; warning?: string }> {
  return changeProject(appId, async (project) => {
    const results: Outcome<R>[] = [];
    for (const entry of entries) {
      try {
        await work(entry, project);
        results.push({ ...describe(entry), ok: true });
      } catch (error) {
        results.push({ ...describe(entry), ok: false, error: errorMessage(error) });
      }
    }
    const warning = project.kept.note();
    return { results, ...(warning !== null && { warning }) };
  });
}
