import { existsSync } from "node:fs";
import { join } from "node:path";
import { isFolder } from "#host/apps/changes/entries.ts";
import { readRecord } from "#host/apps/changes/record.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import { supabaseProjectOf } from "#host/cloud/app-links.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { EdgeFunctionSync } from "./edge-functions.ts";
import { ApplyReport } from "./report.ts";

/** By app: the turns whose tools have changed files since edge functions were last deployed. */
const changedBy = new Map<number, string[]>();

export function noteChangesOfTurn(appId: number, requestId: string): void {
  changedBy.set(appId, [...(changedBy.get(appId) ?? []), requestId]);
}

/**
 * Deploys the edge functions that the tools of a turn have changed, once it has ended: their files
 * are written one by one. The same for earlier turns that the user has stopped, and for what could not
 * be deployed then. Returns the failures as output tags.
 */
export async function deployChangedFunctions(app: AppRecord): Promise<string> {
  const turns = changedBy.get(app.id) ?? [];
  changedBy.delete(app.id);
  const linked = supabaseProjectOf(app);
  if (!linked || (turns.length === 0 && !app.supabaseLateFunctions?.length)) return "";
  const report = new ApplyReport();
  const deploy = async (appPath: string) => {
    const changes = (await Promise.all(turns.map(readRecord))).flatMap((record) => record ?? []);
    const ofFiles = changes.filter(({ before, after }) => !isFolder(before ?? after));
    const files = [...new Set(ofFiles.map(({ path }) => path))];
    const isThere = (file: string) => existsSync(join(appPath, file));
    const project = { ...linked, appId: app.id };
    const functions = new EdgeFunctionSync({ project, appPath, report });
    // First what is gone: a function that has lost a file is deployed once, at the end.
    for (const file of files) if (!isThere(file)) functions.removed(file);
    functions.written(files.filter(isThere));
    await functions.finish(changes);
  };
  await report.attempt("error", "Failed to deploy the Supabase functions", () =>
    workInFolder(app.id, "deploy-functions", deploy),
  );
  return report.format();
}
