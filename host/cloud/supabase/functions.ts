// The requests on single edge functions.
import { z } from "zod";
import { conflictError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import type { SupabaseProject } from "../app-links.ts";
import { urlPath } from "../url-path.ts";
import { waitForService } from "../wait-for-service.ts";
import { requestSupabase } from "./client.ts";
import {
  type DeployingApp,
  isNewFunction,
  noteDeployedFunctions,
  noteLateFunctions,
} from "./deployed-functions.ts";
import { SupabaseFunctionDeployQueue } from "./deploy-queue.ts";
import { collectUpload, hasSignInCheck } from "./function-files.ts";

const logger = createLogger("supabase_management_client");

/** The members of Supabase's record that it takes back to activate a bundle. */
const functionRecordSchema = z
  .object({
    id: z.unknown(),
    name: z.unknown(),
    status: z.unknown(),
    version: z.unknown(),
    created_at: z.unknown(),
    verify_jwt: z.unknown(),
    import_map: z.unknown(),
    import_map_path: z.unknown(),
    entrypoint_path: z.unknown(),
    ezbr_sha256: z.unknown(),
  })
  .partial()
  .extend({ slug: z.string() });
export type SupabaseFunctionRecord = z.infer<typeof functionRecordSchema>;

/**
 * Keyed by project rather than by app, so two apps linked to one project share a queue and neither
 * activates while the other is bundling.
 */
const queues = new Map<string, SupabaseFunctionDeployQueue>();

function queueOf({ supabaseProjectId }: SupabaseProject): SupabaseFunctionDeployQueue {
  const queue = queues.get(supabaseProjectId) ?? new SupabaseFunctionDeployQueue();
  queues.set(supabaseProjectId, queue);
  return queue;
}

const functionsPath = (project: SupabaseProject) =>
  urlPath`/v1/projects/${project.supabaseProjectId}/functions`;

/** The names of the functions that the project serves. Each answer may ask for them while some are not deployed yet. */
async function listServed(project: DeployingApp): Promise<string[]> {
  const listing = requestSupabase<{ slug: string }[]>(project.organizationSlug, {
    action: "list functions",
    path: functionsPath(project),
  });
  return (await waitForService("supabase", listing)).map(({ slug }) => slug);
}

/** Nothing keeps the code that a deploy replaces, and customers may need it. */
async function assertNameIsFree(project: DeployingApp, name: string): Promise<void> {
  // The note is checked first, so only a new function costs a listing request. If that request
  // fails, the error stops the deploy, because the name could not be shown to be free.
  if (!isNewFunction(project, name) || !(await listServed(project)).includes(name)) return;
  throw conflictError(
    `Supabase already runs another function "${name}", which this app has not made. It stays as it is. Give the new one another name, or first delete the other one at Supabase.`,
  );
}

/** Those functions that can be deployed now: none while the service is down, and no new one whose name is taken. */
export async function listDeployable(project: DeployingApp, names: string[]): Promise<string[]> {
  if (names.length === 0) return [];
  // A failed listing becomes `null`, which lets no name through. An empty list means that the
  // project serves nothing, so every name passes.
  const served = await listServed(project).catch(() => null);
  return names.filter((name) => served && !(isNewFunction(project, name) && served.includes(name)));
}

/** With `bundleOnly` the project serves the new code only after `activateSupabaseFunctions`. */
export function deploySupabaseFunction({
  functionName,
  appPath,
  bundleOnly = false,
  ...project
}: DeployingApp & {
  functionName: string;
  appPath: string;
  bundleOnly?: boolean;
}): Promise<SupabaseFunctionRecord> {
  // A deploy that goes live at once counts as an activation and runs alone. All the work sits
  // inside the callback, so the name check and the reading of files happen when the turn comes and
  // see the state of that moment, not that of the call.
  return queueOf(project).run(bundleOnly ? "bundle" : "activation", async () => {
    await assertNameIsFree(project, functionName);
    logger.info(`Deploying function ${functionName} to project ${project.supabaseProjectId}`);
    const { files, importMap } = await collectUpload(appPath, functionName);
    const metadata = {
      entrypoint_path: `${functionName}/index.ts`,
      name: functionName,
      // Elsewhere the function checks the caller's token itself, as the prompt tells the model.
      verify_jwt: await hasSignInCheck(appPath, functionName),
      import_map_path: importMap,
    };
    // All files share the field `file` and are told apart by their names, which are paths below
    // the functions folder. `entrypoint_path` and `import_map_path` in the metadata refer to those
    // same names.
    const form = new FormData();
    form.append("metadata", JSON.stringify(metadata));
    for (const file of files) form.append("file", file);
    const query = urlPath`slug=${functionName}` + (bundleOnly ? "&bundleOnly=true" : "");
    const response = await requestSupabase(project.organizationSlug, {
      action: "create function",
      method: "POST",
      path: `${functionsPath(project)}/deploy?${query}`,
      body: form,
    }).catch((error: unknown) => {
      // Only a failed request reaches this, not a refused name or an unreadable folder. A status
      // of 429 or 503, or an error without one, marks the function as late, while a 400 takes it
      // off that list. The error is thrown on, so that the caller can report it.
      noteLateFunctions(project, [functionName], error);
      throw error;
    });
    // A bundle is not served yet, so `activateSupabaseFunctions` notes it later, once the
    // activation has succeeded.
    if (!bundleOnly) noteDeployedFunctions(project, [functionName]);
    // Keeps just the members that the schema names, as this record is sent back unchanged in the
    // activation. Only `slug` is required.
    return functionRecordSchema.parse(response);
  });
}

export function activateSupabaseFunctions(
  project: DeployingApp,
  functions: SupabaseFunctionRecord[],
): Promise<void> {
  // Uses the same queue as the bundles, so it waits until those running for this project have
  // finished, and later ones wait for it.
  return queueOf(project).run("activation", async () => {
    const names = functions.map(({ slug }) => slug);
    // One request carries all the records, so a failure concerns every name and all of them are
    // noted alike.
    await requestSupabase(project.organizationSlug, {
      action: "bulk update functions",
      method: "PUT",
      path: functionsPath(project),
      body: functions,
    }).catch((error: unknown) => {
      noteLateFunctions(project, names, error);
      throw error;
    });
    noteDeployedFunctions(project, names);
  });
}

/**
 * Runs outside the queue and leaves the app's list of deployed functions alone.
 * `settleLeftoverFunctions` updates that list afterwards, and accepts a 404 as already deleted.
 */
export async function deleteSupabaseFunction({
  functionName,
  ...project
}: SupabaseProject & { functionName: string }): Promise<void> {
  logger.info(`Deleting function ${functionName} from project ${project.supabaseProjectId}`);
  await requestSupabase(project.organizationSlug, {
    action: "delete function",
    method: "DELETE",
    path: functionsPath(project) + urlPath`/${functionName}`,
  });
}
