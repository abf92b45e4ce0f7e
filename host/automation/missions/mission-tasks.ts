import { and, asc, eq } from "drizzle-orm";
import { db, type TaskRow, tasks } from "#host/core/database/index.ts";
import { belongsTo } from "../projects.ts";

/**
 * The worker of each milestone, by the milestone's id, in the order of their work. Of two the later
 * one counts: earlier versions left the tasks of a deleted project behind, under their old slug.
 */
export function loadMissionTasks(projectId: number | null, slug: string): Map<string, TaskRow> {
  const rows = db
    .select()
    .from(tasks)
    .where(and(eq(tasks.missionSlug, slug), belongsTo(tasks.projectId, projectId)))
    .orderBy(asc(tasks.id))
    .all();
  return new Map(rows.map((task) => [task.missionMilestoneId ?? "", task]));
}
