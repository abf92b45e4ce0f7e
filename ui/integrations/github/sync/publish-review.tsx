/*
 * Puts a confirmation between a push and its publication. When the ops banner asks for a review,
 * the pending push is described by the host and its paths are shown, with warnings for secrets,
 * deleted files and file servers. Publishing sends back the commit from that description, which
 * ties the answer to what was on screen, and cancelling dismisses the banner. The list of files is
 * exported because the force push dialog shows it as well.
 */
import { useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { Status } from "#ui/kit/status.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { revealAll } from "#ui/shared/user-input/consent-preview.ts";
import type { GitHubOps } from "../ops/use-github-ops.ts";

interface PublishReviewProps {
  ops: GitHubOps;
  /** Leads back to where the result is shown: the review may be higher than the window, and goes. */
  onAnswer: () => void;
}

/** Shows what a push would publish, which the host asks for, and then publishes exactly that. */
export function PublishReview(props: PublishReviewProps) {
  const { banner, revision } = props.ops;
  // The revision as key gives a new review a fresh component. Together with the revision in the
  // query key, it keeps a description made for an earlier revision from being shown or confirmed
  // under a later one.
  return banner?.code === "NEEDS_REVIEW" && <Review key={revision} {...props} />;
}

function Review({ ops, onAnswer }: PublishReviewProps) {
  const { t } = useTranslator("home");
  const { appId, revision } = ops;
  // With a gcTime of 0 the description is dropped from the cache once the review unmounts, so
  // opening it again asks the host again. If the request fails, data stays undefined and the
  // publish button stays disabled, but cancelling still works.
  const { data, isLoading } = useQuery({
    queryKey: queryKeys.github.push({ appId, revision }),
    queryFn: () => ipcClient.github.describePush({ appId }),
    gcTime: 0,
    meta: { showErrorToast: true },
  });
  return (
    <Card variant="sunken" className="flex flex-col gap-3 p-3">
      {isLoading && <Status variant="busy">{t("integrations.github.loadingPublication")}</Status>}
      {data && <PublishedFiles {...data} />}
      <div className="flex gap-2">
        <Button
          variant="ink"
          disabled={!data || !ops.capabilities.canSync}
          onClick={() => {
            // Moves the focus first, while this card is still there. The request may clear the
            // banner, and with it the card and the clicked button.
            onAnswer();
            // The commit in "seen" is what sets this push apart from that of the sync button,
            // which sends none.
            ops.request({ type: "push", mode: "normal", seen: data?.commit });
          }}
        >
          {t("integrations.github.publishThis")}
        </Button>
        <Button
          onClick={() => {
            onAnswer();
            ops.send({ type: "BANNER_DISMISSED" });
          }}
        >
          {t("common:cancel")}
        </Button>
      </div>
    </Card>
  );
}

interface PublishedFilesProps {
  /**
   * The flags are independent. A deleted file that has secrets is named in both warnings and again
   * in the full list, so the counts of the warnings may overlap.
   */
  files: readonly { path: string; hasSecrets: boolean; isDeleted: boolean }[];
  /**
   * Has no effect without files: when the list of files is empty, nothing is rendered at all, not
   * even the servers.
   */
  fileServers: readonly string[];
}

/** Names each of them: nobody can take back what was published. */
export function PublishedFiles({ files, fileServers }: PublishedFilesProps) {
  const { t } = useTranslator("home");
  // Takes the same route for the warnings and the full list, so a path reads the same wherever it
  // appears.
  const namesOf = (some: PublishedFilesProps["files"]) => revealAll(some.map(({ path }) => path));
  const secrets = files.filter(({ hasSecrets }) => hasSecrets);
  const deleted = files.filter(({ isDeleted }) => isDeleted);
  return (
    <>
      {secrets.length > 0 && (
        <Banner
          variant="warn"
          title={t("integrations.github.publishesSecrets", { count: secrets.length })}
        >
          {t("integrations.github.secretsCanBeRead")}
          <FileNames names={namesOf(secrets)} />
        </Banner>
      )}
      {deleted.length > 0 && (
        <Banner
          variant="warn"
          title={t("integrations.github.publishesDeleted", { count: deleted.length })}
        >
          {t("integrations.github.deletedCanBeRead")}
          <FileNames names={namesOf(deleted)} />
        </Banner>
      )}
      {files.length > 0 && fileServers.length > 0 && (
        <Banner variant="warn" title={t("integrations.github.sendsLargeFiles")}>
          {t("integrations.github.projectNamesServer")}
          <FileNames names={revealAll(fileServers)} />
        </Banner>
      )}
      {files.length > 0 && (
        <div>
          {t("integrations.github.publishesFiles", { count: files.length })}
          <FileNames names={namesOf(files)} />
        </div>
      )}
    </>
  );
}

/** One text, since the first push of a project may have thousands of names. */
const FileNames = ({ names }: { names: readonly string[] }) => (
  <pre className="mt-1 max-h-xs overflow-y-auto text-code wrap-anywhere whitespace-pre-wrap">
    {names.join("\n")}
  </pre>
);
