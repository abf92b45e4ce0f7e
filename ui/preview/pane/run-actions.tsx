/*
 * Turns clicks at the end of the preview toolbar into run commands, browser openings and data
 * clearing for one app. Restart, stop and rebuild go through the functions of useRunApp, with
 * catchAppRunFailure wrapped around the result; opening and clearing are mutations that report
 * through toasts. Without a preview URL, opening, earlier entries and clearing are disabled, while
 * a cloud URL changes how the link to open is made. Clearing takes two steps: the menu item opens
 * a dialog, and its confirmation starts the mutation.
 */
import { useMutation } from "@tanstack/react-query";
import { useSetAtom } from "jotai";
import { useState } from "react";
import {
  CircleStop,
  CloudCog,
  EllipsisVertical,
  ExternalLink,
  Hammer,
  History,
  Power,
  Trash2,
} from "lucide-react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { Menu, MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import { useAppPreviewUrl, useAppRunState } from "#ui/shared/app-run/state-hooks.ts";
import { catchAppRunFailure, useRunApp } from "#ui/shared/app-run/use-run-app.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { showError, showInfo, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { areEarlierEntriesOpenAtom } from "#ui/shared/preview/state.ts";

/** The right end of the toolbar. In a narrow one, some of it moves into the menu. */
export function RunActions({ appId, isNarrow }: { appId: number; isNarrow: boolean }) {
  const { t } = useTranslator("home");
  const { settings } = useSettings();
  const { restartApp, stopApp, refreshAppIframe } = useRunApp();
  const { canStop } = useAppRunState(appId).capabilities;
  const url = useAppPreviewUrl(appId);
  // Also false while there is no URL yet, so the restart button then has its local label. The menu
  // item that recreates the sandbox asks the settings instead, and so can show before a URL
  // exists.
  const isCloud = url?.mode === "cloud";
  // True while the confirmation dialog is open, not while the data is being cleared.
  const [isClearing, setClearing] = useState(false);
  const openEarlierEntries = useSetAtom(areEarlierEntriesOpenAtom);

  const openInBrowser = useMutation({
    mutationFn: async () => {
      // The controls are disabled without a URL, so this mainly narrows the type for the lines
      // below. If it does throw, the message ends up in the toast of onError.
      if (!url) throw new Error(t("preview.pane.previewUrlUnavailable"));
      // Only our proxy has the token for a sandbox's own address.
      const link = isCloud ? await ipcClient.app.createCloudSandboxShareLink({ appId }) : null;
      // For a local app link is null, so this falls back to originalUrl. For a cloud app the share
      // link made just before wins.
      await ipcClient.system.openExternalUrl(link?.url ?? url.originalUrl);
    },
    onSuccess: () => {
      if (!isCloud) showInfo(t("preview.pane.openedInBrowser"));
    },
    // The general text is used when the error has an empty message.
    onError: (error) => showError(error.message || t("preview.pane.failedOpenCloudSandbox")),
  });
  const clearCache = useMutation({
    mutationFn: () => ipcClient.system.clearSessionData({ appId }),
    onSuccess: () => {
      // The page in the iframe was running with the data that is now gone, so it is refreshed.
      // This waits for success: after a failure the page stays as it is.
      refreshAppIframe();
      showSuccess(t("preview.pane.previewDataCleared"));
    },
    onError: (error) =>
      showError(t("preview.pane.errorClearingPreviewData", { error: String(error) })),
  });
  // Shared by the toolbar button and the menu item, so both follow the same rule whichever of them
  // the width calls for. Being disabled while pending keeps a second click from opening the app
  // twice.
  const openProps = {
    disabled: !url || openInBrowser.isPending,
    onClick: () => openInBrowser.mutate(),
  };
  // Shared in the same way. Whether stopping is possible comes from the run state of the app, not
  // from the URL.
  const stopProps = {
    disabled: !canStop,
    onClick: () => catchAppRunFailure("stop", stopApp(appId)),
  };

  return (
    <>
      {!isNarrow && (
        <IconButton
          label={t("preview.pane.openInBrowser")}
          data-testid="preview-open-browser-button"
          {...openProps}
        >
          <ExternalLink />
        </IconButton>
      )}
      <IconButton
        label={isCloud ? t("preview.pane.restartCloudSandbox") : t("preview.pane.restartApp")}
        data-testid="preview-restart-button"
        onClick={() => catchAppRunFailure("restart", restartApp())}
      >
        <Power />
      </IconButton>
      {!isNarrow && (
        <IconButton
          label={t("preview.pane.stopApp")}
          data-testid="preview-stop-button"
          {...stopProps}
        >
          <CircleStop />
        </IconButton>
      )}
      <Menu
        align="end"
        trigger={
          <IconButton label={t("preview.moreOptions")} data-testid="preview-more-options-button">
            <EllipsisVertical />
          </IconButton>
        }
      >
        {isNarrow && (
          <>
            <MenuItem
              icon={<ExternalLink />}
              data-testid="preview-open-browser-menu-item"
              {...openProps}
            >
              {t("preview.pane.openInBrowser")}
            </MenuItem>
            <MenuItem icon={<CircleStop />} {...stopProps}>
              {t("preview.pane.stopApp")}
            </MenuItem>
            <MenuSeparator />
          </>
        )}
        <MenuItem
          icon={<Hammer />}
          description={t("preview.rebuildDescription")}
          onClick={() => catchAppRunFailure("rebuild", restartApp({ removeNodeModules: true }))}
        >
          {t("preview.rebuild")}
        </MenuItem>
        <MenuItem
          icon={<History />}
          description={t("preview.earlierEntriesDescription")}
          disabled={!url}
          onClick={() => openEarlierEntries(true)}
        >
          {t("preview.earlierEntries")}
        </MenuItem>
        <MenuItem
          icon={<Trash2 />}
          description={t("preview.clearCacheDescription")}
          disabled={!url}
          onClick={() => setClearing(true)}
        >
          {t("preview.clearCache")}
        </MenuItem>
        {settings?.runtimeMode2 === "cloud" && (
          <MenuItem
            icon={<CloudCog />}
            description={t("preview.recreateSandboxDescription")}
            onClick={() => catchAppRunFailure("restart", restartApp({ recreateSandbox: true }))}
          >
            {t("preview.recreateSandbox")}
          </MenuItem>
        )}
      </Menu>
      <ConfirmDialog
        isOpen={isClearing}
        title={t("preview.pane.clearDataQuestion")}
        message={t("preview.pane.clearDataMessage")}
        confirmText={t("preview.clearCache")}
        onCancel={() => setClearing(false)}
        onConfirm={() => {
          // The dialog closes before the work begins, so it can't be confirmed twice; the outcome
          // is told by a toast.
          setClearing(false);
          clearCache.mutate();
        }}
      />
    </>
  );
}
