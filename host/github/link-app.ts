import { eq } from "drizzle-orm";
import { apps, db } from "#host/core/database/index.ts";

/** Without `org` the app keeps the one that it has. */
export function linkAppToGitHubRepo({
  appId,
  org,
  repo,
  branch,
}: {
  appId: number;
  org?: string;
  repo: string;
  branch?: string;
}): void {
  db.update(apps)
    .set({ githubOrg: org, githubRepo: repo, githubBranch: branch || "main" })
    .where(eq(apps.id, appId))
    .run();
}
