import { type Column, eq, isNull, type SQL } from "drizzle-orm";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { findApp, folderForWrites } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { ensureDefaultWorkspace } from "#host/core/folders.ts";

/** Where a mission lives. */
export interface MissionProject {
  /** Null for the default workspace. */
  projectId: number | null;
  projectName: string;
  projectPath: string;
}

export function requireProject(projectId: number): AppRecord {
  const app = findApp(projectId);
  if (!app) throw new VelkrinStudioError("Project not found", ErrorKind.NotFound);
  return app;
}

/** The default chat project shares the default workspace's folder, and so its missions. */
export function resolveMissionProject(projectId: number | null | undefined): MissionProject {
  const workspace = ensureDefaultWorkspace();
  const app = projectId == null ? undefined : requireProject(projectId);
  const projectPath = app ? folderOf(app) : workspace;
  return app && projectPath !== workspace
    ? { projectId: app.id, projectName: app.name, projectPath }
    : { projectId: null, projectName: "Default Workspace", projectPath };
}

/** Nothing once the project is deleted. */
export function findProjectFolder(projectId: number | null): string | undefined {
  const app = projectId === null ? undefined : findApp(projectId);
  return app && folderOf(app);
}

/** One that is missing is refused to whoever writes there, and does not hide the other projects. */
function folderOf(app: AppRecord): string {
  try {
    return folderForWrites(app);
  } catch {
    return app.directory ?? resolveAppDirectory(app);
  }
}

/** The condition that a row belongs to a project, or to none. */
export function belongsTo(column: Column, projectId: number | null): SQL {
  return projectId === null ? isNull(column) : eq(column, projectId);
}
