// Older apps carry the project's legacy "anon" key in their generated client file.
import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { createLogger } from "#host/base/logging.ts";
import { changeFiles } from "./change-files.ts";
import { type AppOnProject, clientChange, readClientFile } from "./client-file.ts";
import { isPublishableKey, listSupabaseProjectApiKeys, publishableKeyPrefix } from "./keys.ts";

const logger = createLogger("supabase_app_key");

/**
 * Reads the claims in the middle part of a three-part token, without verifying its signature. A
 * key of another shape gives an empty payload. Both claims must match, so the anon key of a
 * different project does not pass.
 */
function isAnonTokenOf(projectId: string, key: string): boolean {
  const payload = /^eyJ[\w-]*\.([\w-]+)\.[\w-]+$/.exec(key)?.[1] ?? "";
  const claims = z.object({
    role: z.literal("anon"),
    ref: z.literal(projectId),
  });
  return claims.safeParse(parseJson(Buffer.from(payload, "base64url").toString())).success;
}

/**
 * Gives an outcome string when there is nothing to switch, otherwise an object with what the
 * switch needs. Both callers tell the two apart by `typeof`.
 */
async function inspectSupabaseClientKey(app: AppOnProject) {
  const client = await readClientFile(app.appPath);
  const legacyKey = client?.key;
  if (!legacyKey) return "not-applicable";
  // Comes before the request for the keys, so an app that is up to date costs no call to Supabase.
  if (legacyKey.startsWith(publishableKeyPrefix)) return "already-current";
  const keys = await listSupabaseProjectApiKeys(app);
  const listed = keys.find(({ api_key }) => api_key === legacyKey);
  // A key that the project lists is judged by its type or name. One that it does not list can
  // still be recognized by its own claims.
  const isLegacy = listed
    ? listed.type === "legacy" || listed.name === "anon"
    : isAnonTokenOf(app.supabaseProjectId, legacyKey);
  const publishableKey = keys.find(isPublishableKey)?.api_key;
  // Without a publishable key there is nothing to switch to, so even a legacy key ends here.
  if (!isLegacy || !publishableKey) return "not-applicable";
  return { client, publishableKey };
}

/** False also when it cannot be checked. */
export async function hasLegacySupabaseKey(app: AppOnProject): Promise<boolean> {
  try {
    return typeof (await inspectSupabaseClientKey(app)) !== "string";
  } catch (error) {
    logger.warn("Could not check the app's Supabase key:", error);
    return false;
  }
}

export async function switchSupabaseClientToPublishableKey(
  app: AppOnProject,
): Promise<"switched" | "already-current" | "not-applicable"> {
  const inspection = await inspectSupabaseClientKey(app);
  if (typeof inspection === "string") return inspection;
  const { client, publishableKey: key } = inspection;
  const message = "switch Supabase client to publishable API key";
  const change = clientChange(client, { key });
  const isChanged = await changeFiles(app.appPath, [[client.filepath, change]], message);
  return isChanged ? "switched" : "not-applicable";
}
