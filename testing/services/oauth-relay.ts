/*
 * Issues made-up OAuth tokens and checks them for the other local services. A path that ends in
 * "/login" redirects to the app's own URL scheme with the tokens in the query; any other path
 * counts as a refresh and exchanges a refresh token for new ones.
 */
import type { LocalService } from "./server.ts";

/** The maker's relay for Supabase and Neon. A refresh token works once, as theirs do. */
export class OAuthRelayService implements LocalService {
  readonly path = "/oauth-relay";
  /**
   * Only spent tokens are remembered, so any unknown one is accepted once, including those from
   * accountTokens.
   */
  readonly #usedTokens = new Set<string>();

  env(url: string) {
    return { MORVINT_OAUTH_RELAY_URL: url };
  }

  async respond(request: Request, path: string): Promise<Response> {
    const provider = path.includes("neon") ? "neon" : "supabase";
    // Everything is text here, as the query needs it; the refresh answer puts a number in place of
    // expiresIn.
    const tokens = {
      token: `valid-${crypto.randomUUID()}`,
      refreshToken: crypto.randomUUID(),
      expiresIn: "3600",
    };
    if (path.endsWith("/login")) {
      const query = new URL(request.url).searchParams;
      for (const [name, value] of Object.entries(tokens)) query.set(name, value);
      return Response.redirect(`morvint://${provider}-oauth-return?${query.toString()}`);
    }
    const { refreshToken } = (await request.json()) as { refreshToken: string };
    if (this.#usedTokens.has(refreshToken)) return new Response(null, { status: 400 });
    this.#usedTokens.add(refreshToken);
    return Response.json({ ...tokens, accessToken: tokens.token, expiresIn: 3600 });
  }
}

/** For the settings. The local Supabase and Neon accept any token that begins with "valid". */
export function accountTokens({ token = "valid-token", ageSeconds = 0 } = {}) {
  // The age moves the timestamp back: with 7200 the token was issued two hours ago and expired one
  // hour ago.
  return {
    accessToken: { value: token },
    refreshToken: { value: crypto.randomUUID() },
    expiresIn: 3600,
    tokenTimestamp: Math.floor(Date.now() / 1000) - ageSeconds,
  };
}

export function hasValidToken(request: Request): boolean {
  return request.headers.get("Authorization")?.startsWith("Bearer valid") ?? false;
}
