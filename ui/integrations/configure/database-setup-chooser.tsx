/*
 * Picks one database provider and shows its connector under a heading. While the chat waits for a
 * database, the section scrolls into view and ends with a button that lets the chat continue,
 * disabled until the setup allows it.
 */
import { Database } from "lucide-react";
import { useEffect, useRef } from "react";
import { Button } from "#ui/kit/button.tsx";
import { useIntegrationContinue } from "#ui/shared/use-integration-continue.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { NeonConnector } from "../neon/connector.tsx";
import { SupabaseConnector } from "../supabase/connector.tsx";

/** The connector of the database that the chat asks for, else of the one that the app has. */
export function DatabaseSetupChooser({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const { provider: requested, completedProvider, ...request } = useIntegrationContinue();
  const section = useRef<HTMLElement>(null);
  // Runs after the render that shows the section, so the ref is set once a provider is requested.
  // Depending on `requested` alone keeps later renders from scrolling the user back.
  useEffect(() => {
    if (requested) section.current?.scrollIntoView({ behavior: "smooth", block: "start" });
  }, [requested]);

  // A pending request wins over the completed provider, which gets the connector without the
  // continue button.
  const provider = requested ?? completedProvider;
  // Stays below the hooks, because React needs the same hooks in each render.
  if (!provider) return null;
  const name = t(`integrations.databaseSetup.providers.${provider}.name`);
  return (
    <section ref={section} className="flex scroll-mt-4 flex-col gap-2">
      <div className="flex items-center gap-1.5 font-medium text-2">
        <Database />
        {t("integrations.databaseSetup.badge")}: {name}
      </div>
      {provider === "supabase" ? (
        <SupabaseConnector appId={appId} />
      ) : (
        <NeonConnector appId={appId} />
      )}
      {requested && (
        <Button
          variant="ask"
          size="lg"
          busy={request.isSubmitting}
          disabled={!request.canContinue}
          onClick={() => void request.handleContinue()}
        >
          {t(`integrations.databaseSetup.${request.isSubmitting ? "continuing" : "continue"}`)}
        </Button>
      )}
      {requested && !request.canContinue && (
        <p className="text-center text-small text-3">
          {t("integrations.databaseSetup.completePrompt", { provider: name })}
        </p>
      )}
    </section>
  );
}
