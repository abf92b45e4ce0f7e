// Each connected organization has its own tokens. The account's own serve apps that name none.
import { authError, notFoundError } from "#bridge/shared/errors.ts";
import type { SupabaseOrganizationTokens } from "#bridge/shared/settings/accounts.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { createLogger } from "#host/base/logging.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { isTokenExpiring, refreshTokens, toStoredTokens } from "../oauth-relay.ts";

const logger = createLogger("supabase_management_client");

/**
 * Empty when Supabase was never connected, or when only the account's own tokens are stored.
 */
export function listConnectedOrganizations(): string[] {
  return Object.keys(readSettings().supabase?.organizations ?? {});
}

/**
 * Throws before anything is written if the organization is unknown. The account's own tokens and
 * the other organizations are written back as they were.
 */
export function forgetSupabaseOrganization(slug: string): void {
  const { supabase } = readSettings();
  const { [slug]: tokens, ...organizations } = supabase?.organizations ?? {};
  if (!tokens) throw notFoundError(`Supabase organization ${slug} not found`);
  writeSettings({ supabase: { ...supabase, organizations } });
}

/**
 * Without a slug the result is the Supabase settings object itself, since the account's own tokens
 * lie at its top level, beside the organizations.
 */
export function findSupabaseTokens(slug: string | null) {
  const { supabase } = readSettings();
  return slug ? supabase?.organizations?.[slug] : supabase;
}

/**
 * Mirrors findSupabaseTokens: tokens with a slug go under organizations, and those without are
 * spread over the top level, which leaves the organizations in place.
 */
export function storeSupabaseTokens(slug: string | null, tokens: SupabaseOrganizationTokens): void {
  const { supabase } = readSettings();
  const change = slug ? { organizations: { ...supabase?.organizations, [slug]: tokens } } : tokens;
  writeSettings({ supabase: { ...supabase, ...change } });
}

/** A token that is valid for some minutes yet. */
export async function getSupabaseAccessToken(slug: string | null): Promise<string> {
  const forOrganization = slug ? ` for organization ${slug}` : "";
  const tokens = findSupabaseTokens(slug);
  if (slug && !tokens)
    throw authError(`Supabase organization ${slug} not found. Please authenticate first.`);
  if (!tokens?.accessToken?.value)
    throw authError(
      `Supabase access token not found${forOrganization}. Please authenticate first.`,
    );
  // The usual case, which needs neither the lock nor a request.
  if (!isTokenExpiring(tokens)) return tokens.accessToken.value;

  try {
    // One lock for each organization, and one with an empty suffix for the account's own tokens.
    // Callers that find the same token expiring thus refresh it one after the other.
    await withKeyedLock(`refresh-supabase-token-${slug ?? ""}`, () => refreshSupabaseToken(slug));
  } catch (error) {
    logger.error(`Error refreshing Supabase token${forOrganization}:`, error);
    throw error;
  }
  // Read anew, because the refresh returns nothing: it may have been skipped, or its result
  // dropped after the user disconnected.
  const token = findSupabaseTokens(slug)?.accessToken?.value;
  if (!token) throw authError(`Failed to refresh Supabase access token${forOrganization}`);
  return token;
}

async function refreshSupabaseToken(slug: string | null): Promise<void> {
  const tokens = findSupabaseTokens(slug);
  // Whoever had the lock before may have done it.
  if (!tokens || !isTokenExpiring(tokens)) return;
  // Kept from before the request, to tell afterwards whether the stored tokens are still the ones
  // that were refreshed.
  const refreshToken = tokens.refreshToken?.value;
  if (!refreshToken)
    throw authError("Supabase refresh token not found. Please authenticate first.");
  const refreshed = await refreshTokens("supabase", refreshToken);
  // The user may have disconnected, or signed in anew, meanwhile.
  if (findSupabaseTokens(slug)?.refreshToken?.value === refreshToken)
    storeSupabaseTokens(slug, toStoredTokens(refreshed));
}
