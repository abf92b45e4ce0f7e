/*
 * Runs a list of entries within a single project change and reports on each. The outcomes keep the
 * order of the entries, so if the second of three fails, ok reads true, false, true.
 */
import { errorMessage } from "#bridge/shared/errors.ts";
import type { ChangeProject, Project } from "./project.ts";

type Outcome<E> = E & { ok: boolean; error?: string };

/** Handles the entries one after the other; one that fails does not stop the others. */
export async function runBatch<E, R>(
  changeProject: ChangeProject,
  { appId, entries }: { appId: number; entries: readonly E[] },
  describe: (entry: E) => R,
  work: (entry: E, project: Project) => Promise<void>,
) {
  const { result: results, warning } = await changeProject(appId, async (project) => {
    const outcomes: Outcome<R>[] = [];
    for (const entry of entries) {
      try {
        await work(entry, project);
        outcomes.push({ ...describe(entry), ok: true });
      } catch (error) {
        // The error ends here, so changeProject sees a change that succeeded.
        outcomes.push({ ...describe(entry), ok: false, error: errorMessage(error) });
      }
    }
    return outcomes;
  });
  return { results, warning };
}
