/*
 * Fetches a Supabase project's API keys and picks the one that a task needs: a publishable key for
 * the app's pages, or a secret key for managing users. Both lookups go through one listing that
 * checks the shape of the answer, and both prefer the current kind of key over the legacy one
 * found by name. Only the admin lookup asks for secret values unmasked. Nothing is cached, so each
 * lookup sends a new request.
 */
import { z } from "zod";
import {
  errorMessage,
  externalError,
  isVelkrinStudioError,
  notFoundError,
} from "#bridge/shared/errors.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";
import type { SupabaseProject } from "../app-links.ts";
import { urlPath } from "../url-path.ts";
import { requestSupabase } from "./client.ts";

export const publishableKeyPrefix = "sb_publishable_";
const secretKeyPrefix = "sb_secret_";

/**
 * A key may come without a value or a type, so the lookups must check `api_key` before they return
 * it.
 */
const apiKeySchema = z.object({
  name: z.string(),
  api_key: z.string().nullish(),
  type: z.string().nullish(),
});
export type SupabaseApiKey = z.infer<typeof apiKeySchema>;

/** Secret keys come masked unless `reveal`. */
export async function listSupabaseProjectApiKeys(
  { supabaseProjectId, organizationSlug }: SupabaseProject,
  { reveal = false } = {},
): Promise<SupabaseApiKey[]> {
  const answer = await requestSupabase(organizationSlug, {
    action: "get project api keys",
    path: urlPath`/v1/projects/${supabaseProjectId}/api-keys` + (reveal ? "?reveal=true" : ""),
  });
  // One malformed entry fails the whole list, and the error names the project instead of surfacing
  // as a bare schema error.
  const keys = z.array(apiKeySchema).safeParse(answer);
  if (keys.success) return keys.data;
  throw externalError(
    `Supabase returned an unexpected API-keys response for project ${supabaseProjectId}: ${keys.error.message}`,
  );
}

export function isPublishableKey({ type, api_key }: SupabaseApiKey): boolean {
  return type === "publishable" && Boolean(api_key?.startsWith(publishableKeyPrefix));
}

/** The key that the app's pages use; the legacy "anon" key in a project that has no other. */
export async function getSupabasePublishableKey(project: SupabaseProject): Promise<string> {
  const ref = project.supabaseProjectId;
  const keys = await listSupabaseProjectApiKeys(project).catch((error: unknown) => {
    // The program's own errors pass unchanged and keep their kind and message; others are wrapped
    // with likely causes.
    if (isVelkrinStudioError(error)) throw error;
    throw externalError(
      `Failed to fetch API keys for Supabase project "${ref}". This could be due to: 1) Invalid project ID, 2) Network connectivity issues, or 3) Supabase API unavailability. Original error: ${errorMessage(error)}`,
    );
  });
  if (keys.length === 0) throw notFoundError(`No keys found for Supabase project ${ref}`);
  // The order of preference counts, not the order of the list: with `anon` first and a publishable
  // key second, the second is chosen.
  const key =
    keys.find(isPublishableKey) ??
    keys.find(({ type }) => type === "publishable") ??
    keys.find(({ name }) => name === "anon");
  if (key?.api_key) return key.api_key;
  const documentation = serviceAddress("documentation");
  const help = documentation ? ` See ${documentation}/integrations/supabase` : "";
  throw notFoundError(
    `Morvint Studio couldn't find a publishable key for this Supabase project. It may be paused or connected through the wrong Supabase account. Resume the project in Supabase, or reconnect the correct project in Morvint Studio.${help}`,
  );
}

/** The key that may manage the project's users; the legacy one is a JSON Web Token. */
export async function getSupabaseAdminKey(
  project: SupabaseProject,
): Promise<{ apiKey: string; isLegacyJwt: boolean }> {
  const ref = project.supabaseProjectId;
  // Without `reveal` the secret values would come back masked and could not be used to sign
  // requests in.
  const keys = await listSupabaseProjectApiKeys(project, { reveal: true });
  if (keys.length === 0) throw notFoundError(`No API keys found for Supabase project ${ref}.`);
  const apiKey = (
    keys.find((key) => key.api_key?.startsWith(secretKeyPrefix)) ??
    keys.find(({ type }) => type === "secret") ??
    keys.find(({ name }) => name === "service_role")
  )?.api_key;
  // The prefix alone decides the flag, whichever of the three searches found the key. An entry
  // without a value ends in the error below.
  if (apiKey) return { apiKey, isLegacyJwt: !apiKey.startsWith(secretKeyPrefix) };
  throw notFoundError(
    `No secret key (or legacy service_role key) found for Supabase project ${ref}. An isolated test user can't be created without one — create a secret key in Supabase under Settings → API Keys.`,
  );
}
