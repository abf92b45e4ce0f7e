import { z } from "zod";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { log } from "../log.ts";
import { readGitHub, storedGitHubToken } from "./api.ts";

const emailsSchema = z.array(z.object({ email: z.string(), primary: z.boolean() }));

/**
 * Stores the user's primary address, which commits then carry as their author's. Done ahead of
 * time, so that no commit waits for the network. Never fails.
 */
export async function cacheGitHubUserEmail(): Promise<void> {
  try {
    const token = storedGitHubToken();
    if (!token || readSettings().githubUser?.email) return;
    const emails = await readGitHub("/user/emails", emailsSchema);
    const email = emails.find(({ primary }) => primary)?.email;
    // The user may have signed out meanwhile.
    if (email && storedGitHubToken() === token) writeSettings({ githubUser: { email } });
  } catch (error) {
    log.error("[GitHub Handler] Failed to get GitHub username:", error);
  }
}

/** An empty `org` stands for the user's own account. */
export async function resolveOwner(org: string): Promise<string> {
  return org || (await readGitHub("/user", z.object({ login: z.string() }))).login;
}
