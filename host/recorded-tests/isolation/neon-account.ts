/*
 * Registers a throwaway email user with the auth service at the given base URL and hands back the
 * credentials it signed up with. A sign-up fails if the HTTP status is an error, and also if a
 * successful reply says the address is still unverified. Both cases throw, so the caller decides
 * whether to go on without a user. In an end-to-end build no request is sent.
 */
import { z } from "zod";
import { externalError } from "#bridge/shared/errors.ts";
import { parseJson } from "#bridge/shared/json.ts";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { fetchWithRateLimitRetry } from "#host/cloud/rate-limit.ts";
import { newTestCredentials } from "#host/cloud/test-credentials.ts";

const log = createLogger("neon_test_account");

/**
 * Matches a reply whose token is null or absent and whose user is explicitly unverified. A reply
 * that carries a token doesn't match and counts as a usable account.
 */
const awaitsVerification = z.object({
  token: z.null().optional(),
  user: z.object({ emailVerified: z.literal(false) }),
});

/** Signs a user up on the test branch's own auth service; the user is deleted with the branch. */
export async function createNeonTestAccount(appId: number, neonAuthBaseUrl: string) {
  const credentials = newTestCredentials(appId);
  if (isEndToEndBuild()) return credentials;

  const { origin, href: callbackURL } = new URL(neonAuthBaseUrl);
  const response = await fetchWithRateLimitRetry(
    "Neon Auth",
    `${neonAuthBaseUrl.replace(/\/+$/, "")}/sign-up/email`,
    {
      method: "POST",
      headers: { "Content-Type": "application/json", Origin: origin },
      body: JSON.stringify({ name: "Velkrin Studio Test User", ...credentials, callbackURL }),
    },
    `Create Neon test account for app ${appId}`,
  );
  // Read before the status check, because both the refusal message and the verification check need
  // the text.
  const body = await response.text().catch(() => "");
  if (!response.ok) {
    const refusal = `Better Auth rejected the test-account signup (${response.status}). ${body.slice(0, 500)}`;
    throw externalError(refusal.trim());
  }
  if (awaitsVerification.safeParse(parseJson(body)).success) {
    throw externalError(
      "Neon Auth requires email verification, so the throwaway test account can't sign in. Recording and generated tests will run signed out.",
    );
  }
  log.info(`Created Neon Better Auth test account for app ${appId}`);
  return credentials;
}
