// The generated file that says which Supabase project an app's pages work with.
import { join } from "node:path";
import type { EnvVar } from "#bridge/contracts/misc.ts";
import { errorMessage, externalError } from "#bridge/shared/errors.ts";
import { mapEnvText, parseEnvFile } from "#host/apps/env-file.ts";
import { appOperationCoordinator } from "#host/apps/operation-coordinator.ts";
import { createLogger } from "#host/base/logging.ts";
import { locateEntry, readProjectText, writeProjectFile } from "#host/base/project-folder.ts";
import { gitCommit, gitIsPathClean, gitStageFile } from "#host/git/working-tree.ts";
import { scheduleCloudSandboxSync } from "#host/runner/cloud/sync.ts";
import type { SupabaseProject } from "../app-links.ts";
import { projectIdOfUrl, supabaseProjectUrl } from "./client.ts";
import { getSupabasePublishableKey } from "./keys.ts";

const logger = createLogger("supabase_client_file");

export const clientFile = "src/integrations/supabase/client.ts";
const commentOrString = /\/\/[^\n]*|\/\*[^]*?(?:\*\/|$)|(["'`])(?:\\[^]|(?!\1)[^\\])*\1?/g;
const lineOf = (name: string) =>
  new RegExp(
    String.raw`^[ \t]*(?:export[ \t]+)?(?:(?:const|let|var)[ \t]+)?${name}[ \t]*[:=]\s*(["'\`])([^"'\`]+)\1`,
    "dm",
  );
const lines = { url: lineOf("SUPABASE_URL"), key: lineOf("SUPABASE_PUBLISHABLE_KEY") };

export type AppOnProject = SupabaseProject & { appPath: string };
export type ClientValues = { [Name in keyof typeof lines]?: string };

/** The values and their places. One in a comment or in a template of several lines does not count. */
function findValues(source: string) {
  const code = source.replace(commentOrString, (text, quote?: string) =>
    !quote || (quote === "`" && text.includes("\n")) ? text.replace(/[^\r\n]/g, " ") : text,
  );
  return Object.entries(lines).flatMap(([name, line]) => {
    const [start, end] = line.exec(code)?.indices?.[2] ?? [];
    return start && end ? { name, value: source.slice(start, end), start, end } : [];
  });
}

const valuesOf = (source: string): ClientValues =>
  Object.fromEntries(findValues(source).map(({ name, value }) => [name, value]));

/** `filepath` is where the file really is, relative to the app. */
export async function readClientFile(
  appPath: string,
): Promise<(ClientValues & { filepath: string }) | undefined> {
  try {
    const { relativePath: filepath } = await locateEntry(appPath, clientFile);
    return { filepath, ...valuesOf((await readProjectText(appPath, filepath)) ?? "") };
  } catch {
    // No client file, or one that leads out of the app.
    return undefined;
  }
}

/**
 * Writes other values, unless the file no longer has those of `former`. Commits the file only if it had
 * no other changes, which the commit would sweep in.
 */
export async function changeClientFile(
  appPath: string,
  { filepath, ...former }: ClientValues & { filepath: string },
  next: ClientValues,
  message: string,
): Promise<boolean> {
  const file = { path: appPath, filepath };
  const fullPath = join(appPath, filepath);
  const fail = (verb: string) => (error: unknown) => {
    throw externalError(
      `Couldn't ${verb} the app's Supabase client at ${fullPath}: ${errorMessage(error)}`,
    );
  };

  return appOperationCoordinator.claimFiles(async () => {
    const wasClean = await gitIsPathClean(file).catch(() => false);
    let source = (await readProjectText(appPath, filepath).catch(fail("read"))) ?? "";
    const present = valuesOf(source);
    if (present.url !== former.url || present.key !== former.key) return false;
    for (const { name, start, end } of findValues(source).toSorted((a, b) => b.start - a.start)) {
      const value = next[name as keyof ClientValues];
      if (value) source = source.slice(0, start) + value + source.slice(end);
    }
    await writeProjectFile(appPath, filepath, source).catch(fail("update"));
    scheduleCloudSandboxSync({ appPath, changedPaths: [filepath] });
    if (wasClean) await commitChange(file, message);
    return true;
  });
}

async function commitChange(file: { path: string; filepath: string }, message: string) {
  try {
    await gitStageFile(file);
    await gitCommit({ path: file.path, message, paths: [file.filepath] });
  } catch (error) {
    logger.warn(`Changed ${file.filepath} of ${file.path} but could not commit it:`, error);
  }
}

function isOfOther(url: string, { supabaseProjectId }: AppOnProject): boolean {
  const id = projectIdOfUrl(url);
  return id !== undefined && id !== supabaseProjectId;
}

/** The client file, if it names another project than this one. A domain of the user's own may be either. */
async function findClientOfOther(project: AppOnProject) {
  const client = await readClientFile(project.appPath);
  return client?.url && isOfOther(client.url, project) ? client : undefined;
}

/** Imported apps often have both values in these, whatever they call them. */
const variableFiles = ["", ".development", ".production"].flatMap((mode) => [
  `.env${mode}`,
  `.env${mode}.local`,
]);
const keyName = /SUPABASE\w*(?:ANON|PUBLISHABLE)/i;

/** Returns the files in which a variable names another project, with those that may hold its key. */
async function findVariablesOfOther(project: AppOnProject) {
  const read = (name: string) => readProjectText(project.appPath, name).catch(() => null);
  const files = await Promise.all(
    variableFiles.map(async (name) => ({ name, text: (await read(name)) ?? "" })),
  );
  const variables = files.flatMap(({ text }) => parseEnvFile(text));
  return variables.some(({ value }) => isOfOther(value, project)) ? files : [];
}

/**
 * Lets the app's pages work with the project that it is being connected to. Until then a copy of an app
 * would go on changing what the customers of the original have there.
 */
export async function pointClientAt(project: AppOnProject): Promise<void> {
  const { appPath, supabaseProjectId } = project;
  const client = await findClientOfOther(project);
  const files = await findVariablesOfOther(project);
  // A key that comes from elsewhere would not fit the other address.
  const changesClient = client?.key !== undefined;
  if (!changesClient && files.length === 0) return;
  const url = supabaseProjectUrl(supabaseProjectId);
  const key = await getSupabasePublishableKey(project);

  const change = (entry: EnvVar): EnvVar => {
    if (isOfOther(entry.value, project)) return { ...entry, value: url };
    return keyName.test(entry.key) ? { ...entry, value: key } : entry;
  };
  for (const { name, text } of files) {
    const changed = mapEnvText(text, change);
    if (changed === text) continue;
    await appOperationCoordinator.claimFiles(() => writeProjectFile(appPath, name, changed));
    scheduleCloudSandboxSync({ appPath, changedPaths: [name] });
  }
  const message = "Connected another Supabase project";
  if (changesClient) await changeClientFile(appPath, client, { url, key }, message);
}

/** For a version from before the app was connected to its present project. */
export async function describeClientOfOther(project: AppOnProject): Promise<string | null> {
  const url = (await findClientOfOther(project))?.url;
  if (!url) return null;
  return `This version works with the Supabase project ${projectIdOfUrl(url)}, not with the one that the app is connected to now. What you enter goes there until your next prompt puts that right.`;
}
