/*
 * Shows the database connectors for an app. A provider whose rival is already linked appears as a
 * plain card that says why it is unavailable.
 */
import { useSearch } from "@tanstack/react-router";
import { Banner } from "#ui/kit/banner.tsx";
import { useApp } from "#ui/base/data/use-apps.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { IntegrationCard } from "../integration-card.tsx";
import { NeonConnector } from "../neon/connector.tsx";
import { SupabaseConnector } from "../supabase/connector.tsx";

/** Both providers, or the one that the route names. An app can have only one at a time. */
export function DatabaseSections({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  // `strict: false` reads the search parameters of whichever route is active, so `provider` may be
  // undefined.
  const { provider } = useSearch({ strict: false });
  const { app } = useApp(appId);
  if (!app) return null;

  const supabase = app.neonProjectId ? (
    <IntegrationCard
      title="Supabase"
      description={t("integrations.mutualExclusion.supabaseUnavailable")}
    />
  ) : (
    <SupabaseConnector appId={appId} />
  );
  const neon = app.supabaseProjectId ? (
    <IntegrationCard title="Neon" description={t("integrations.mutualExclusion.neonUnavailable")} />
  ) : (
    <NeonConnector appId={appId} />
  );
  // The route's provider hides the other one: "neon" leaves just the Neon card, no provider leaves
  // both. The advice to choose one appears only while neither is linked.
  return (
    <>
      {!provider && !app.neonProjectId && !app.supabaseProjectId && (
        <Banner>{t("integrations.mutualExclusion.chooseOne")}</Banner>
      )}
      {provider !== "neon" && supabase}
      {provider !== "supabase" && neon}
    </>
  );
}
