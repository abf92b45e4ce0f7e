/*
 * Brings together the controls and messages for an app's linked repository. A single ops object is
 * obtained here and handed down, so the branch controls, failure, recovery, conflict and review
 * parts work from the same state and send their requests through the same place. Two further
 * lookups add what that state isn't asked for here: versions that the remote branch lacks, and
 * files not yet committed. Several conditions keep these messages from contradicting each other.
 */
import { useQuery } from "@tanstack/react-query";
import { RefreshCw } from "lucide-react";
import { useRef } from "react";
import { gitHubRepoUrl } from "#bridge/shared/github-url.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { useUncommittedFiles } from "#ui/base/data/use-repository-status.ts";
import { versionsQuery } from "#ui/base/data/use-versions.ts";
import { WebLink } from "#ui/shared/web-link.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { BranchControls } from "../branches/branch-controls.tsx";
import { ConnectionNote } from "../ops/connection-note.tsx";
import { useGitHubOps } from "../ops/use-github-ops.ts";
import { ConflictBox } from "./conflict-box.tsx";
import { PublishReview } from "./publish-review.tsx";
import { RebaseRecovery, SyncFailure } from "./sync-failure.tsx";

interface GitHubSyncPanelProps {
  appId: number;
  /** As "owner/name". */
  linkedRepo: string;
  /**
   * Null hides the branch controls and withholds the app id from the version queries.
   */
  branch: string | null;
}

/** The repository that an app is linked to: its branches, the sync, and what went wrong with it. */
export function GitHubSyncPanel({ appId, linkedRepo, branch }: GitHubSyncPanelProps) {
  const { t } = useTranslator("home");
  const ops = useGitHubOps(appId);
  const { banner, capabilities, conflicts, isSyncing } = ops;
  // The review calls back to focus this button when answered, which brings the user back up to
  // where progress is shown.
  const syncButton = useRef<HTMLButtonElement>(null);
  // Matters for two messages. After a push the note on uncommitted files may appear, and the
  // success line is held back if newer versions remain, since "synced" beside "not on GitHub yet"
  // would be confusing.
  const hasPushed = banner?.completedOperation === "push";
  // The banner for this is also held back during a sync and while there are conflicts, when the
  // comparison is about to change or can't be acted on yet.
  const hasNewerVersions = useHasNewerVersions(appId, branch);
  const isDisconnecting = ops.runningOperation?.type === "disconnect";
  return (
    <div className="flex flex-col gap-3">
      <ConnectionNote
        connection={ops.connection}
        loading={t("integrations.github.loadingRepositoryStatus")}
        unavailable={t("integrations.github.repositoryControlsTemporarilyUnavailable")}
      />
      <p className="text-2">
        {t("integrations.github.connectedToRepo")}{" "}
        <WebLink url={gitHubRepoUrl(linkedRepo)} className="font-medium">
          {linkedRepo}
        </WebLink>
      </p>
      {branch && <BranchControls ops={ops} />}
      <div className="flex flex-wrap gap-2">
        <Button
          ref={syncButton}
          variant="ink"
          busy={isSyncing}
          disabled={!capabilities.canSync}
          onClick={() => ops.request({ type: "push", mode: "normal" })}
        >
          {!isSyncing && <RefreshCw />}
          {t(isSyncing ? "integrations.github.syncing" : "integrations.github.syncToGithub")}
        </Button>
        <Button
          busy={isDisconnecting}
          disabled={!capabilities.canDisconnect}
          onClick={() => ops.request({ type: "disconnect" })}
        >
          {t(isDisconnecting ? "common:disconnecting" : "integrations.github.disconnectFromRepo")}
        </Button>
      </div>
      {hasNewerVersions && !isSyncing && !conflicts && (
        <Banner>{t("integrations.github.newerVersionsNotOn")}</Banner>
      )}
      <SyncFailure ops={ops} />
      <RebaseRecovery ops={ops} />
      {conflicts && <ConflictBox ops={ops} conflicts={conflicts} />}
      {banner?.kind === "info" && <p className="text-small text-2">{banner.message}</p>}
      <PublishReview ops={ops} onAnswer={() => syncButton.current?.focus()} />
      {banner?.kind === "success" && !(hasPushed && hasNewerVersions) && (
        <Status variant="ok">{banner.message}</Status>
      )}
      {(hasPushed || banner?.code === "NEEDS_REVIEW") && <UnpushedChangesNote appId={appId} />}
    </div>
  );
}

/** Whether a branch has gone on since it was pushed. What is deployed comes from GitHub, and lacks that. */
function useHasNewerVersions(appId: number, branch: string | null): boolean {
  const app = branch ? appId : null;
  // Takes just the first entry, as the newest version. It is undefined while loading or when the
  // list is empty, and the result is then false.
  const { data: [newest] = [] } = useQuery(versionsQuery(app, branch));
  const { data: pushed } = useQuery(versionsQuery(app, `origin/${branch}`));
  // Compares by membership, not by position. With c3 as the newest, a pushed list of c2 and c1
  // gives true, but one of c4, c3 and c2 gives false, because the remote is then merely ahead. An
  // unloaded list gives false, whereas a loaded empty one gives true, as every() holds for no
  // elements.
  return Boolean(newest && pushed?.every(({ oid }) => oid !== newest.oid));
}

/** A push sends only commits, and an agent's turn makes none. */
function UnpushedChangesNote({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  // The lookup sits in its own component so that it runs only while the panel mounts this note,
  // after a push or during a review.
  const { hasUncommittedFiles } = useUncommittedFiles(appId);
  if (!hasUncommittedFiles) return null;
  return <Banner variant="warn">{t("integrations.github.uncommittedChangesNotOn")}</Banner>;
}
