/*
 * Runs one Google sign-in at a time, from the browser page to the stored account.
 * `connectGoogleDrive` claims the single slot, and `signIn` makes the one-time values and hands
 * over two callbacks: one opens Google's page once the redirect address is known, the other swaps
 * the returned code for tokens. `saveAccount` does that swap and stores the account after it has
 * checked the refresh token and the Drive scope, so a partial grant is not saved.
 */
import { hash, randomBytes } from "node:crypto";
import { z } from "zod";
import { externalError, preconditionError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { googleAddresses } from "#host/core/service-addresses.ts";
import { saveDriveAccount } from "./account.ts";
import { receiveAuthorizationCode } from "./callback-server.ts";
import {
  getGoogleDriveOAuthConfig,
  googleDriveOAuthScopes,
  type GoogleTokens,
  requestGoogleTokens,
} from "./oauth.ts";

const logger = createLogger("google_drive_oauth_flow");

type OpenInBrowser = (url: string) => Promise<void>;

interface GoogleSignIn {
  email: string | null;
  tokens: Omit<GoogleTokens, "id_token">;
}

let runningAttempt: AbortController | undefined;

/** Signs the user in through their browser, with PKCE and a loopback redirect, and saves the tokens. */
export async function connectGoogleDrive(openInBrowser: OpenInBrowser): Promise<GoogleSignIn> {
  // The check and the claim have no `await` between them, so two calls cannot both get through.
  if (runningAttempt)
    throw preconditionError("A Google Drive connection attempt is already in progress.");
  runningAttempt = new AbortController();
  try {
    // Without `await` here, `finally` would free the slot while the sign-in was still running.
    return await signIn(openInBrowser, runningAttempt.signal);
  } finally {
    runningAttempt = undefined;
  }
}

export function cancelGoogleSignIn(): void {
  runningAttempt?.abort(externalError("Google sign-in was cancelled."));
}

async function signIn(openInBrowser: OpenInBrowser, signal: AbortSignal): Promise<GoogleSignIn> {
  const { clientId } = getGoogleDriveOAuthConfig();
  const state = randomBytes(16).toString("base64url");
  // 32 random bytes become 43 base64url characters, the shortest verifier that PKCE allows. Google
  // sees just its hash until the exchange.
  const verifier = randomBytes(32).toString("base64url");
  return receiveAuthorizationCode({
    state,
    signal,
    exchange: (code, redirectUri) => saveAccount({ code, redirectUri, verifier }),
    onListening(address) {
      // The exchange must repeat the same `redirect_uri`. Offline access asks for a refresh token,
      // and the consent prompt makes Google issue one again to a user who has agreed before.
      const query = new URLSearchParams({
        client_id: clientId,
        redirect_uri: address,
        response_type: "code",
        scope: googleDriveOAuthScopes,
        access_type: "offline",
        prompt: "consent",
        state,
        code_challenge: hash("sha256", verifier, "base64url"),
        code_challenge_method: "S256",
      });
      openInBrowser(`${googleAddresses().authorization}?${query.toString()}`).catch(
        (error: unknown) => logger.error("Failed to open browser for Google sign-in", error),
      );
    },
  });
}

async function saveAccount(grant: {
  code: string;
  redirectUri: string;
  verifier: string;
}): Promise<GoogleSignIn> {
  const granted = await requestGoogleTokens("Failed to complete Google sign-in.", {
    grant_type: "authorization_code",
    code: grant.code,
    code_verifier: grant.verifier,
    redirect_uri: grant.redirectUri,
  });
  const { id_token: idToken, ...tokens } = granted;
  if (!tokens.refresh_token) {
    throw externalError(
      "Google did not return a refresh token. Remove this application's access on the permissions page of your Google account, and try again.",
    );
  }
  // The user can untick single permissions, so a successful response may still lack Drive.
  if (!tokens.scope.includes("/auth/drive.file")) {
    throw externalError(
      "Google did not allow access to your Drive. Connect again, and tick the boxes for Google Drive on Google's page.",
    );
  }
  const email = readIdTokenEmail(idToken);
  saveDriveAccount({
    email,
    refreshToken: tokens.refresh_token,
    accessToken: tokens.access_token,
    expiresInSeconds: tokens.expires_in,
  });
  return { email, tokens };
}

/** The token comes straight from Google, so its signature is not checked. */
function readIdTokenEmail(idToken = ""): string | null {
  // The claims are the second dot-separated part of the token. One that cannot be read gives a
  // null email instead of failing the sign-in.
  try {
    const claims: unknown = JSON.parse(
      Buffer.from(idToken.split(".")[1] ?? "", "base64url").toString(),
    );
    return z.object({ email: z.string() }).parse(claims).email;
  } catch {
    return null;
  }
}
