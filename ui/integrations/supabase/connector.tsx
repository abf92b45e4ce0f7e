/*
 * Picks one of three views for an app's Supabase setup: the linked project, the project chooser,
 * or a card to sign in. One sign-in object is created here and handed to whichever view shows, so
 * signing in from any of them ends in the same refresh of settings, Supabase queries and app.
 */
import { useQueryClient } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { SignInButtons } from "../database/sign-in-buttons.tsx";
import { useSignIn } from "../database/use-sign-in.ts";
import { IntegrationCard } from "../integration-card.tsx";
import { SupabaseLinkedProject } from "./linked-project.tsx";
import { SupabaseProjectChooser } from "./project-chooser.tsx";
import { useSupabaseOrganizations } from "#ui/base/data/use-supabase.ts";

/** Connects Supabase organizations, and links one of their projects to an app. */
export function SupabaseConnector({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const { refreshSettings } = useSettings();
  const { app, refreshApp } = useApp(appId);
  const { isConnected } = useSupabaseOrganizations();
  const signIn = useSignIn("supabase", {
    fakeConnect: () =>
      ipcClient.supabase.fakeConnectAndSetProject({ appId, fakeProjectId: "fake-project-id" }),
    // The steps are awaited in turn, so a rejected one stops those after it. The app comes last,
    // and its new data decides which view below is shown.
    async onConnected() {
      await refreshSettings();
      await queryClient.invalidateQueries({ queryKey: queryKeys.supabase.all });
      await refreshApp();
    },
  });

  if (!app) return null;
  // The link is tested before the connection, so a linked app keeps its project view even when no
  // organization is connected.
  if (app.supabaseProjectId) return <SupabaseLinkedProject app={app} signIn={signIn} />;
  if (isConnected) return <SupabaseProjectChooser app={app} signIn={signIn} />;
  return (
    <IntegrationCard
      title="Supabase"
      description={t("integrations.databaseSetup.providers.supabase.description")}
    >
      <SignInButtons signIn={signIn}>{t("integrations.neon.connectTo")} Supabase</SignInButtons>
    </IntegrationCard>
  );
}
