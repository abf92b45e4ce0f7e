/*
 * Shows the app whose id is in the address, keeps the shared selection in step with it and hosts
 * the dialogs for it. The id is looked up in the loaded list; without a match a heading takes the
 * place of the details. Header, picture and facts get the app found there, while the header asks
 * for a dialog by name and AppDetails mounts it. Picture and button share one way into the chat
 * and one disabled state.
 */
import { useSearch } from "@tanstack/react-router";
import { useSetAtom } from "jotai";
import { ArrowRight } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { Button } from "#ui/kit/button.tsx";
import { Page } from "#ui/kit/page.tsx";
import { GoBackButton } from "#ui/shared/go-back-button.tsx";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { AppDialog, type AppDialogName } from "./app-dialog.tsx";
import { AppFacts } from "./app-facts.tsx";
import { AppHeader } from "./app-header.tsx";
import { AppScreenshot } from "./app-screenshot.tsx";
import { useOpenInChat } from "./use-open-in-chat.ts";

/** One app: its name, folder and collection, and all that can be done with it as a whole. */
export function AppDetailsPage({
  renderIntegrations,
}: {
  renderIntegrations?: (app: AppListItem) => ReactNode;
}) {
  const { t } = useTranslator("home");
  // Not bound to one route, so the id may be missing, which the effect below has to allow for.
  const { appId } = useSearch({ strict: false });
  const selectApp = useSetAtom(selectedAppIdAtom);
  const selectChat = useSetAtom(selectedChatIdAtom);
  const { apps, error } = useApps();
  const app = apps.find(({ id }) => id === appId);

  // Null for a deleted app, to which the history may still lead.
  const shownAppId = app?.id ?? null;

  // Without an id in the address the selection is left alone. With id 3 and no such app in the
  // list yet, null is selected, and 3 as soon as the list has it. The effect depends on the id and
  // not on the app object, so a refreshed list with the same app doesn't clear the chat again.
  useEffect(() => {
    if (!appId) return;
    selectApp(shownAppId);
    selectChat(null);
  }, [appId, shownAppId, selectApp, selectChat]);

  return (
    <Page data-testid="app-details-page">
      <GoBackButton label={t("common:back")} className="-ml-2.5" />
      {app ? (
        <AppDetails key={app.id} app={app}>
          {renderIntegrations?.(app)}
        </AppDetails>
      ) : (
        <h1 className="mt-3 text-title">
          {error
            ? t("navigation.appDetails.errorLoadingApps")
            : t("navigation.appDetails.appNotFound")}
        </h1>
      )}
    </Page>
  );
}

/**
 * Keyed by the app's id in the page, so going to another app drops an open dialog together with
 * its state.
 */
function AppDetails({ app, children }: { app: AppListItem; children: ReactNode }) {
  const { t } = useTranslator("home");
  const { openInChat, isDisabled } = useOpenInChat(app.id);
  // Undefined until the first opening. After closing, the name stays and open turns false, so the
  // dialog can fade out with its content.
  const [dialog, setDialog] = useState<{ name: AppDialogName; open: boolean; opening: number }>();
  // Counts up, so opening "rename" twice gives the keys 1 and 2 and the second starts with fresh
  // state. The new object matters as well, since close compares by identity to tell the openings
  // apart.
  const openDialog = (name: AppDialogName) =>
    setDialog({ name, open: true, opening: (dialog?.opening ?? 0) + 1 });
  return (
    <>
      <AppHeader app={app} openDialog={openDialog} />
      <AppScreenshot app={app} disabled={isDisabled} onClick={openInChat} />
      <AppFacts app={app} />
      <Button variant="ink" size="lg" disabled={isDisabled} onClick={openInChat} className="w-full">
        {t("navigation.appDetails.openInChat")}
        <ArrowRight />
      </Button>
      {children}
      {dialog && (
        <AppDialog
          // Stays while it fades out; the next opening starts anew.
          key={dialog.opening}
          name={dialog.name}
          app={app}
          open={dialog.open}
          // The work of one that was closed may end while the next is open.
          close={() =>
            setDialog((shown) => (shown === dialog ? { ...dialog, open: false } : shown))
          }
        />
      )}
    </>
  );
}
