import { useSettings } from "#ui/base/data/use-settings.ts";
import { GitHubCollaboratorsPanel } from "./collaborators/collaborators-panel.tsx";
import { GitHubConnector } from "./connect/connector.tsx";
import { GitHubSyncPanel } from "./sync/sync-panel.tsx";
import type { AppView } from "#bridge/contracts/app.ts";

interface GitHubRepoPanelProps {
  app: Pick<AppView, "id" | "githubOrg" | "githubRepo" | "githubBranch">;
  /** The app's name or that of its folder, from which the name of a new repository is suggested. */
  folderName: string;
  /** Whether the form that links a repository starts open. */
  expanded?: boolean;
}

/** All of GitHub for one app: the sign-in, the link, and then the sync and the collaborators. */
export function GitHubRepoPanel({ app, folderName, expanded = false }: GitHubRepoPanelProps) {
  const { settings } = useSettings();
  if (!settings) return null;
  const isSignedIn = Boolean(settings.githubAccessToken);
  const linkedRepo = app.githubOrg && app.githubRepo ? `${app.githubOrg}/${app.githubRepo}` : null;
  if (!isSignedIn || !linkedRepo) {
    return (
      <GitHubConnector
        key={app.id}
        appId={app.id}
        folderName={folderName}
        isSignedIn={isSignedIn}
        linkedRepo={linkedRepo}
        expanded={expanded}
      />
    );
  }
  return (
    <div key={`${app.id} ${linkedRepo}`} className="flex flex-col gap-3">
      <GitHubSyncPanel appId={app.id} linkedRepo={linkedRepo} branch={app.githubBranch} />
      <hr />
      <GitHubCollaboratorsPanel appId={app.id} />
    </div>
  );
}
