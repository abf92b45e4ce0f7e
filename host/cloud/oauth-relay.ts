// The maker's relay holds the client secrets of the Supabase and Neon sign-ins.
import { z } from "zod";
import { authError, externalError, preconditionError } from "#bridge/shared/errors.ts";
import type { SupabaseOrganizationTokens } from "#bridge/shared/settings/accounts.ts";
import type { OAuthReturn } from "#host/core/deep-links.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";
import { fetchWithRateLimitRetry } from "./rate-limit.ts";

const relayPaths = { supabase: "/api/connect-supabase", neon: "/api/integrations/neon" };
type RelayProvider = keyof typeof relayPaths;
const providerNames: Record<RelayProvider, string> = { supabase: "Supabase", neon: "Neon" };

/**
 * Makes a token count as expiring five minutes before it really ends, so that it can be renewed
 * while it still works.
 */
const refreshMarginSeconds = 300;
const refreshedSchema = z.object({
  accessToken: z.string(),
  refreshToken: z.string(),
  expiresIn: z.number(),
});

const nowInSeconds = () => Math.floor(Date.now() / 1000);

/** Null when this installation has no relay. */
export function signInPage(provider: RelayProvider): string | null {
  const relay = serviceAddress("oauthRelay");
  return relay && `${relay}${relayPaths[provider]}/login`;
}

/**
 * Times are in seconds. A token stored at 1000 with `expiresIn` 3600 ends at 4600 and counts as
 * expiring from 4300 on. Without a lifetime, or with one of 0, it always does.
 */
export function isTokenExpiring(tokens: { expiresIn?: number; tokenTimestamp?: number }): boolean {
  const { expiresIn, tokenTimestamp = 0 } = tokens;
  return !expiresIn || nowInSeconds() >= tokenTimestamp + expiresIn - refreshMarginSeconds;
}

/** New tokens in the form in which the settings hold them. */
export function toStoredTokens(tokens: OAuthReturn): SupabaseOrganizationTokens {
  // The lifetime is counted from this call, so call it as soon as the tokens arrive. A later call
  // would make them seem to last longer than they do.
  return {
    accessToken: { value: tokens.token },
    refreshToken: { value: tokens.refreshToken },
    expiresIn: tokens.expiresIn,
    tokenTimestamp: nowInSeconds(),
  };
}

/** For a token that the provider refuses, or does not renew. Windows offer a new sign-in then. */
export function signInExpired(provider: RelayProvider, cause?: unknown): Error {
  const name = providerNames[provider];
  return authError(`${name} no longer accepts your sign-in. Sign in to ${name} again.`, cause);
}

export async function refreshTokens(
  provider: RelayProvider,
  refreshToken: string,
): Promise<OAuthReturn> {
  const relay = serviceAddress("oauthRelay");
  if (!relay) {
    throw preconditionError(
      "The sign-in has expired and can't be renewed: set MORVINT_OAUTH_RELAY_URL.",
    );
  }
  const response = await fetchWithRateLimitRetry(
    "The sign-in service",
    `${relay}${relayPaths[provider]}/refresh`,
    {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ refreshToken }),
    },
    `Refresh ${provider} token`,
  );
  // A 429 doesn't get here: the retries end in a `RateLimitError`. A 401 asks for a new sign-in,
  // while a 503 says nothing about the token, so it is reported as a failure of the service.
  if (!response.ok) {
    const reason = `The sign-in to ${providerNames[provider]} could not be renewed: ${response.statusText}`;
    if (response.status < 500) throw signInExpired(provider, new Error(reason));
    throw externalError(reason);
  }
  // Throws if a field is missing or `expiresIn` is not a number. Only `accessToken` changes its
  // name, to give the form that `toStoredTokens` takes.
  const { accessToken, ...rest } = refreshedSchema.parse(await response.json());
  return { token: accessToken, ...rest };
}
