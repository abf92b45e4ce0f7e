// Older apps carry the project's legacy "anon" key in their generated client file.
import { join } from "node:path";
import { z } from "zod";
import { errorMessage, externalError } from "#bridge/shared/errors.ts";
import { parseJson } from "#bridge/shared/json.ts";
import { appOperationCoordinator } from "#host/apps/operation-coordinator.ts";
import { createLogger } from "#host/base/logging.ts";
import { locateEntry, readProjectText, writeProjectFile } from "#host/base/project-folder.ts";
import { gitCommit, gitIsPathClean, gitStageFile } from "#host/git/working-tree.ts";
import { scheduleCloudSandboxSync } from "#host/runner/cloud/sync.ts";
import type { SupabaseProject } from "../app-links.ts";
import { isPublishableKey, listSupabaseProjectApiKeys, publishableKeyPrefix } from "./keys.ts";

const logger = createLogger("supabase_app_key");

const clientFile = "src/integrations/supabase/client.ts";
const commentOrString = /\/\/[^\n]*|\/\*[^]*?(?:\*\/|$)|(["'`])(?:\\[^]|(?!\1)[^\\])*\1?/g;
const keyLine =
  /^[ \t]*(?:export[ \t]+)?(?:(?:const|let|var)[ \t]+)?SUPABASE_PUBLISHABLE_KEY[ \t]*[:=]\s*(["'`])([^"'`]+)\1/dm;

type AppOnProject = SupabaseProject & { appPath: string };

export interface LegacySupabaseKey {
  /** Where the client file really is, relative to the app. */
  filepath: string;
  legacyKey: string;
  publishableKey: string;
}

/** The key and its place. One in a comment or in a template of several lines does not count. */
function findClientKey(source: string): { key: string; start: number; end: number } | undefined {
  const code = source.replace(commentOrString, (text, quote?: string) =>
    !quote || (quote === "`" && text.includes("\n")) ? text.replace(/[^\r\n]/g, " ") : text,
  );
  const [start, end] = keyLine.exec(code)?.indices?.[2] ?? [];
  return start && end ? { key: source.slice(start, end), start, end } : undefined;
}

function isAnonTokenOf(projectId: string, key: string): boolean {
  const payload = /^eyJ[\w-]*\.([\w-]+)\.[\w-]+$/.exec(key)?.[1] ?? "";
  const claims = z.object({ role: z.literal("anon"), ref: z.literal(projectId) });
  return claims.safeParse(parseJson(Buffer.from(payload, "base64url").toString())).success;
}

async function readClientKey(appPath: string) {
  try {
    const { relativePath: filepath } = await locateEntry(appPath, clientFile);
    const key = findClientKey((await readProjectText(appPath, filepath)) ?? "")?.key;
    return key && { filepath, key };
  } catch {
    // No client file, or one that leads out of the app.
    return undefined;
  }
}

async function inspectSupabaseClientKey(
  app: AppOnProject,
): Promise<LegacySupabaseKey | "already-current" | "not-applicable"> {
  const found = await readClientKey(app.appPath);
  if (!found) return "not-applicable";
  if (found.key.startsWith(publishableKeyPrefix)) return "already-current";
  const keys = await listSupabaseProjectApiKeys(app);
  const listed = keys.find(({ api_key }) => api_key === found.key);
  const isLegacy = listed
    ? listed.type === "legacy" || listed.name === "anon"
    : isAnonTokenOf(app.supabaseProjectId, found.key);
  const publishableKey = keys.find(isPublishableKey)?.api_key;
  if (!isLegacy || !publishableKey) return "not-applicable";
  return { filepath: found.filepath, legacyKey: found.key, publishableKey };
}

/** Undefined also when it cannot be checked. */
export async function detectLegacySupabaseKey(
  app: AppOnProject,
): Promise<LegacySupabaseKey | undefined> {
  try {
    const inspection = await inspectSupabaseClientKey(app);
    return typeof inspection === "string" ? undefined : inspection;
  } catch (error) {
    logger.warn("Could not check the app's Supabase key:", error);
    return undefined;
  }
}

/** Commits the file only if it had no other changes, which the commit would sweep in. */
export async function switchSupabaseClientToPublishableKey(
  app: AppOnProject,
): Promise<"switched" | "already-current" | "not-applicable"> {
  const inspection = await inspectSupabaseClientKey(app);
  if (typeof inspection === "string") return inspection;
  const { filepath, legacyKey, publishableKey } = inspection;
  const file = { path: app.appPath, filepath };
  const fullPath = join(app.appPath, filepath);
  const fail = (verb: string) => (error: unknown) => {
    throw externalError(
      `Couldn't ${verb} the app's Supabase client at ${fullPath}: ${errorMessage(error)}`,
    );
  };

  return appOperationCoordinator.claimFiles(async () => {
    const wasClean = await gitIsPathClean(file).catch(() => false);
    const source = (await readProjectText(app.appPath, filepath).catch(fail("read"))) ?? "";
    const found = findClientKey(source);
    if (found?.key !== legacyKey) return "not-applicable";
    const switched = source.slice(0, found.start) + publishableKey + source.slice(found.end);
    await writeProjectFile(app.appPath, filepath, switched).catch(fail("update"));
    scheduleCloudSandboxSync({ appPath: app.appPath, changedPaths: [filepath] });
    if (wasClean) await commitSwitch(file);
    return "switched";
  });
}

async function commitSwitch({ path, filepath }: { path: string; filepath: string }) {
  const message = "switch Supabase client to publishable API key";
  try {
    await gitStageFile({ path, filepath });
    await gitCommit({ path, message, paths: [filepath] });
  } catch (error) {
    logger.warn(`Switched the Supabase key for ${path} but could not commit ${filepath}:`, error);
  }
}
