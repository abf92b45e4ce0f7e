import { existsSync } from "node:fs";
import { join } from "node:path";
import { findFilesOfTurn } from "#host/apps/turn-files.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import { supabaseProjectOf } from "#host/cloud/app-links.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { gitChangedPaths } from "#host/git/index.ts";
import { EdgeFunctionSync } from "./edge-functions.ts";
import { ApplyReport } from "./report.ts";

/**
 * Deploys the edge functions that the tools of a turn have changed, once it has ended: their files
 * are written one by one. Returns the failures as output tags.
 */
export async function deployFunctionsOfTurn(app: AppRecord, requestId: string): Promise<string> {
  const linked = supabaseProjectOf(app);
  if (!linked) return "";
  const report = new ApplyReport();
  const deploy = async (appPath: string) => {
    const { before, after } = await findFilesOfTurn(appPath, requestId);
    if (!before || !after) return;
    const files = await gitChangedPaths({ path: appPath, from: before, to: after });
    const isThere = (file: string) => existsSync(join(appPath, file));
    const project = { ...linked, appId: app.id };
    const functions = new EdgeFunctionSync({ project, appPath, report });
    // First what is gone: a function that has lost a file is deployed once, at the end.
    for (const file of files) if (!isThere(file)) functions.removed(file);
    functions.written(files.filter(isThere));
    await functions.finish();
  };
  await report.attempt("error", "Failed to deploy the Supabase functions", () =>
    workInFolder(app.id, "deploy-functions", deploy),
  );
  return report.format();
}
