/*
 * Shows the sign-in or the repository setup, depending on `isSignedIn`. The setup holds one set of
 * GitHub operations and hands it to the form for a new or for an existing repository. Whether the
 * card is open is kept above both views, so the end of a sign-in can open the card that then takes
 * its place.
 */
import { useState } from "react";
import { Banner } from "#ui/kit/banner.tsx";
import { Choice } from "#ui/kit/choice.tsx";
import { Collapsible } from "#ui/kit/collapsible.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ConnectionNote } from "../ops/connection-note.tsx";
import { useGitHubOps } from "../ops/use-github-ops.ts";
import { CreateRepoForm } from "./create-repo-form.tsx";
import { ExistingRepoForm } from "./existing-repo-form.tsx";
import { GitHubSignIn } from "./sign-in.tsx";

interface GitHubConnectorProps {
  appId: number;
  /** The name of a new repository is suggested from it. */
  folderName: string;
  isSignedIn: boolean;
  /** As "owner/name", when only the credentials are missing. */
  linkedRepo: string | null;
  expanded: boolean;
}

/** Signs the user in, and then links the app to a new or an existing repository. */
export function GitHubConnector({
  appId,
  folderName,
  isSignedIn,
  linkedRepo,
  expanded,
}: GitHubConnectorProps) {
  const { t } = useTranslator("home");
  // `expanded` gives just the first value; a later change of the prop neither opens nor closes the
  // card.
  const [open, setOpen] = useState(expanded);
  if (isSignedIn) {
    return (
      <Collapsible
        variant="card"
        title={t("integrations.github.setupGithubRepo")}
        open={open}
        onOpenChange={setOpen}
      >
        <RepoSetup appId={appId} folderName={folderName} />
      </Collapsible>
    );
  }
  return (
    <div className="flex flex-col gap-3">
      {linkedRepo && (
        <Banner variant="warn" title={t("integrations.github.reconnectGithubAccount")}>
          {t("integrations.github.appLinkedButGithub", { linkedRepo })}
        </Banner>
      )}
      <GitHubSignIn appId={appId} onConnected={() => setOpen(true)} />
    </div>
  );
}

/**
 * Both forms get the same `ops`, so a running operation and its banner outlast a change of mode.
 * What was typed does not, because the other form is unmounted.
 */
function RepoSetup({ appId, folderName }: Pick<GitHubConnectorProps, "appId" | "folderName">) {
  const { t } = useTranslator("home");
  // This view sends no reconcile requests, neither on mount nor on focus nor by timer.
  const ops = useGitHubOps(appId, { reconcileOnMount: false });
  const [mode, setMode] = useState<"create" | "existing">("create");
  const { banner } = ops;
  return (
    <div className="flex flex-col gap-3">
      <ConnectionNote
        connection={ops.connection}
        loading={t("integrations.github.loadingGithubControls")}
        unavailable={t("integrations.github.githubControlsTemporarilyUnavailable2")}
      />
      <Choice<typeof mode>
        aria-label={t("integrations.github.setupGithubRepo")}
        className="self-start"
        value={mode}
        options={[
          { value: "create", label: t("integrations.github.createNewRepo") },
          { value: "existing", label: t("integrations.github.connectExistingRepo") },
        ]}
        onValueChange={(next) => {
          setMode(next);
          // A banner left by an attempt in one form would otherwise stay below the other. Nothing
          // is sent when there is none.
          if (banner) ops.send({ type: "BANNER_DISMISSED" });
        }}
      />
      {mode === "create" ? (
        <CreateRepoForm ops={ops} folderName={folderName} />
      ) : (
        <ExistingRepoForm ops={ops} />
      )}
      {banner && <Banner variant={bannerVariants[banner.kind]}>{banner.message}</Banner>}
    </div>
  );
}

/**
 * `as const` keeps the literal types that the banner's `variant` needs.
 */
const bannerVariants = { error: "danger", success: "ok", info: "info" } as const;
