// The maker's relay holds the client secrets of the Supabase and Neon sign-ins.
import { z } from "zod";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { SupabaseOrganizationTokens } from "#bridge/shared/settings/accounts.ts";
import type { OAuthReturn } from "#host/core/deep-links.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";
import { fetchWithRateLimitRetry } from "./rate-limit.ts";

const relayPaths = { supabase: "/api/connect-supabase", neon: "/api/integrations/neon" };
type RelayProvider = keyof typeof relayPaths;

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

export function isTokenExpiring(tokens: { expiresIn?: number; tokenTimestamp?: number }): boolean {
  const { expiresIn, tokenTimestamp = 0 } = tokens;
  return !expiresIn || nowInSeconds() >= tokenTimestamp + expiresIn - refreshMarginSeconds;
}

/** New tokens in the form in which the settings hold them. */
export function toStoredTokens(tokens: OAuthReturn): SupabaseOrganizationTokens {
  return {
    accessToken: { value: tokens.token },
    refreshToken: { value: tokens.refreshToken },
    expiresIn: tokens.expiresIn,
    tokenTimestamp: nowInSeconds(),
  };
}

/** `refusal` is what the user reads before the status text when the relay says no. */
export async function refreshTokens(
  provider: RelayProvider,
  refreshToken: string,
  refusal: string,
): Promise<OAuthReturn> {
  const relay = serviceAddress("oauthRelay");
  if (!relay) {
    const message = "The sign-in has expired and can't be renewed: set MORVINT_OAUTH_RELAY_URL.";
    throw new VelkrinStudioError(message, ErrorKind.Precondition);
  }
  const response = await fetchWithRateLimitRetry(
    `${relay}${relayPaths[provider]}/refresh`,
    {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ refreshToken }),
    },
    `Refresh ${provider} token`,
  );
  if (!response.ok)
    throw new VelkrinStudioError(`${refusal} ${response.statusText}`, ErrorKind.External);
  const { accessToken, ...rest } = refreshedSchema.parse(await response.json());
  return { token: accessToken, ...rest };
}
