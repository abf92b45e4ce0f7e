import type { AppRecord } from "#host/core/database/index.ts";
import type { VercelClient, VercelProject, VercelProjectRef } from "./client.ts";

/** Undefined for a project of the user's own account, which Vercel finds without a team. */
export function teamIdOf({ accountId }: VercelProject): string | undefined {
  return accountId?.startsWith("team_") ? accountId : undefined;
}

export function vercelProjectOf(
  app: Pick<AppRecord, "vercelProjectId" | "vercelTeamId">,
): VercelProjectRef | undefined {
  const { vercelProjectId: projectId, vercelTeamId } = app;
  return projectId ? { projectId, teamId: vercelTeamId ?? undefined } : undefined;
}

/** All names of the app's project, also those of previews. */
export async function listDomainNames(client: VercelClient, app: AppRecord): Promise<string[]> {
  const project = vercelProjectOf(app);
  return project ? (await client.listDomains(project)).map(({ name }) => name) : [];
}

/**
 * The address under which visitors find the project: the current one if it still is one, else the
 * oldest, which Vercel gave it. The address of a deployment itself is protected by a login.
 */
export async function findProductionUrl(
  client: VercelClient,
  project: VercelProjectRef,
  currentUrl: string | null = null,
): Promise<string | undefined> {
  const urls = (await client.listDomains(project))
    .filter((domain) => domain.verified !== false && !domain.redirect)
    .filter((domain) => !domain.gitBranch && !domain.customEnvironmentId)
    .toSorted((one, other) => (one.createdAt ?? 0) - (other.createdAt ?? 0))
    .map(({ name }) => `https://${name}`);
  return urls.find((url) => url === currentUrl) ?? urls[0];
}
