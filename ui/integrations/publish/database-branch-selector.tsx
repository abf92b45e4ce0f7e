/*
 * Lets the user settle which Neon branch the published app uses, and then shows the tools for that
 * branch. The branch comes from the stored choice, unless production is the app's active branch,
 * which overrides it. Without a branch the user sees two options; with one, the Vercel sync, the
 * migration to production and the environment variables appear as far as they apply. Going back
 * stores null as the choice, which brings the options up again.
 */
import { ArrowLeft, FlaskConical, Rocket } from "lucide-react";
import { useState } from "react";
import type { AppDetails, DatabaseBranchType } from "#bridge/contracts/app.ts";
import { Button } from "#ui/kit/button.tsx";
import { OptionButton } from "#ui/kit/option-button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { MigrateToProductionPanel } from "../migration/migrate-to-production-panel.tsx";
import { useBranchRoles } from "../migration/use-branch-roles.ts";
import { ProviderFailure } from "../database/loading.tsx";
import { IntegrationCard } from "../integration-card.tsx";
import { useNeonSignIn } from "../neon/use-neon-sign-in.ts";
import { BranchEnvVarsPanel } from "./branch-env-vars-panel.tsx";
import { useBranchChoice } from "./use-branch-choice.ts";
import { VercelSyncRow } from "./vercel-sync-row.tsx";

/** Lets the user choose the Neon branch that the deployed app uses. */
export function DatabaseBranchSelector({ app }: { app: AppDetails }) {
  const { t } = useTranslator("home");
  return (
    <IntegrationCard title={t("integrations.database.title")}>
      <BranchSection app={app} />
    </IntegrationCard>
  );
}

function BranchSection({ app }: { app: AppDetails }) {
  const { t } = useTranslator("home");
  const { isLoadingBranches, branchesError, refetchBranches, isProductionActive } =
    useBranchRoles(app);
  const { choice, choose, isStoring } = useBranchChoice(app);
  // An active production branch wins over the stored choice: with "development" stored and
  // production active, the result is "production". It also wins over null, so the options do not
  // appear for such an app.
  const branchType = isProductionActive ? "production" : choice;

  // Loading and failure come before the choice, because isProductionActive depends on the branches
  // and could not be relied on without them.
  if (isLoadingBranches)
    return <Status variant="busy">{t("integrations.database.loading")}</Status>;
  if (branchesError)
    return <BranchesFailure appId={app.id} error={branchesError} onRetry={refetchBranches} />;
  // choose is passed on directly, so pressing continue in the options stores the pick, and the new
  // choice leads past this line on the next render.
  if (!branchType) return <BranchOptions disabled={isStoring} onChoose={choose} />;
  // The key gives the sync row fresh state for each branch, so the outcome of syncing one branch
  // does not stay visible under the other. With production active there is no way back and no
  // migration panel, as there is nothing left to choose.
  return (
    <>
      {app.vercelProjectId && (
        <VercelSyncRow
          key={branchType}
          appId={app.id}
          branchType={branchType}
          disabled={isStoring}
        />
      )}
      {isProductionActive ? (
        <p className="text-2">{t("integrations.database.productionActiveMessage")}</p>
      ) : (
        <>
          <div className="flex items-center justify-between gap-3">
            <h3 className="font-medium">{t(`integrations.database.${branchType}.title`)}</h3>
            <Button variant="ghost" size="sm" disabled={isStoring} onClick={() => choose(null)}>
              <ArrowLeft />
              {t("integrations.database.backToSelection")}
            </Button>
          </div>
          {branchType === "production" && <MigrateToProductionPanel app={app} />}
        </>
      )}
      <BranchEnvVarsPanel appId={app.id} branchType={branchType} />
    </>
  );
}

/**
 * A component of its own, so that the sign-in hook runs just when loading the branches has failed.
 */
function BranchesFailure(props: { appId: number; error: Error; onRetry: () => unknown }) {
  const { t } = useTranslator("home");
  const signIn = useNeonSignIn(props.appId);
  return (
    <ProviderFailure {...props} signIn={signIn}>
      {t("integrations.neon.errorLoadingBranches", { message: props.error.message })}
    </ProviderFailure>
  );
}

/**
 * The types double as parts of the translation keys, which is why they are kept as literals. The
 * array order is the order on screen.
 */
const options = [
  { type: "production", icon: <Rocket /> },
  { type: "development", icon: <FlaskConical /> },
] as const;

function BranchOptions({
  disabled,
  onChoose,
}: {
  /**
   * True while a choice is being stored. It blocks the continue button but leaves the options
   * clickable.
   */
  disabled: boolean;
  onChoose: (type: DatabaseBranchType) => void;
}) {
  const { t } = useTranslator("home");
  // The pick is local until the user continues, so clicking an option stores nothing yet. It
  // starts as null even though production is marked as recommended, so the user has to choose
  // explicitly.
  const [pick, setPick] = useState<DatabaseBranchType | null>(null);
  return (
    <>
      <p className="text-2">{t("integrations.database.pickDatabase")}</p>
      <div className="flex flex-col gap-2 *:aria-pressed:border-accent *:aria-pressed:bg-accent-wash">
        {options.map(({ type, icon }) => (
          <OptionButton
            key={type}
            icon={icon}
            title={t(`integrations.database.${type}.title`)}
            isRecommended={type === "production"}
            aria-pressed={pick === type}
            onClick={() => setPick(type)}
          >
            {t(`integrations.database.${type}.description`)}
          </OptionButton>
        ))}
      </div>
      <Button
        variant="ink"
        className="self-end"
        disabled={!pick || disabled}
        onClick={() => pick && onChoose(pick)}
      >
        {t("integrations.database.continue")}
      </Button>
    </>
  );
}
