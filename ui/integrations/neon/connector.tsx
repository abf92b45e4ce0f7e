/*
 * Chooses what the Neon panel shows for one app, from the app's record and the state of the
 * account. The checks run from the most basic to the most specific, and the first that applies
 * wins; the sign-in state is created once here and handed to whichever view needs it.
 */
import { isSupportedFrameworkApp } from "#bridge/shared/supported-framework.ts";
import { useNeonConnection } from "#ui/base/data/use-neon-connection.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { FieldPlaceholder } from "../database/loading.tsx";
import { SignInButtons } from "../database/sign-in-buttons.tsx";
import { IntegrationCard } from "../integration-card.tsx";
import { NeonLinkedProject } from "./linked-project.tsx";
import { NeonProjectChooser } from "./project-chooser.tsx";
import { useNeonSignIn } from "./use-neon-sign-in.ts";

/** Connects the user's Neon account, and gives an app a project of it. */
export function NeonConnector({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const { app } = useApp(appId);
  const { isConnected } = useNeonConnection(appId);
  const signIn = useNeonSignIn(appId);

  const title = t("integrations.neon.database");
  if (!app) {
    return (
      <IntegrationCard title={title}>
        <FieldPlaceholder />
      </IntegrationCard>
    );
  }
  if (!isSupportedFrameworkApp(app))
    return (
      <IntegrationCard title={title} description={t("integrations.neon.unsupportedFramework")} />
    );
  // Comes before the account check, so a linked app keeps its project view even when no account is
  // connected. The chooser is reached only with an account and no project.
  if (app.neonProjectId) return <NeonLinkedProject app={app} signIn={signIn} />;
  if (isConnected) return <NeonProjectChooser appId={appId} signIn={signIn} />;
  return (
    <IntegrationCard title={title} description={t("integrations.neon.freeTier")}>
      <SignInButtons signIn={signIn}>{t("integrations.neon.connectTo")} Neon</SignInButtons>
    </IntegrationCard>
  );
}
