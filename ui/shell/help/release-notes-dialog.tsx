/*
 * Once the app version and the settings are both loaded, an effect compares the version with the
 * last one remembered and asks the host whether notes exist for it. If they do, their address goes
 * into state, the dialog opens, and the version is written to the settings so that later starts
 * stay quiet. Nothing is rendered until there is a page to show.
 */
import { ExternalLink } from "lucide-react";
import { useEffect, useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Dialog } from "#ui/kit/dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useTheme } from "#ui/base/services/theme.tsx";
import { useAppVersion } from "#ui/base/data/use-app-version.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * Lives outside the component so that it outlasts an unmount; a remount in the same page does not
 * ask again.
 */
let isCheckedInThisPage = false;

/** Shows the notes of the version that the user has just updated to, once. */
export function ReleaseNotesDialog() {
  const { t } = useTranslator("home");
  const { theme } = useTheme();
  const version = useAppVersion();
  const { settings, updateSettings } = useSettings();
  const [page, setPage] = useState<{ url: string; theme: string } | null>(null);
  const [isOpen, setOpen] = useState(false);
  const lastShown = settings?.lastShownReleaseNotesVersion;

  useEffect(() => {
    if (isCheckedInThisPage || !version || !settings || lastShown === version) return;
    // Set before the first await, because a change of theme or settings reruns the effect while
    // the check is still under way.
    isCheckedInThisPage = true;
    const remember = () => updateSettings({ lastShownReleaseNotesVersion: version });
    const check = async () => {
      // Who has just installed the application has seen no older version.
      if (!lastShown) return await remember();
      const { exists, url } = await ipcClient.system.doesReleaseNoteExist({ version });
      // Nothing is remembered here, so a version without notes is looked up again after the next
      // page load.
      if (!exists || !url) return undefined;
      // The theme is kept with the address: a later change of theme leaves the frame's source
      // alone and does not reload it.
      setPage({ url, theme });
      setOpen(true);
      return await remember();
    };
    check().catch((error: unknown) =>
      console.warn(`Unable to check if release note exists for: ${version}`, error),
    );
  }, [version, settings, lastShown, updateSettings, theme]);

  if (!page) return null;
  return (
    <Dialog
      open={isOpen}
      onOpenChange={setOpen}
      size="xl"
      className="h-5/6"
      title={
        <span className="flex items-center gap-2">
          {t("whatsNew", { version: version ?? "" })}
          <IconButton
            size="sm"
            label={t("shell.help.openInBrowser")}
            onClick={() => void ipcClient.system.openExternalUrl(page.url)}
          >
            <ExternalLink />
          </IconButton>
        </span>
      }
    >
      <iframe
        title={t("releaseNotesTitle", { version: version ?? "" })}
        src={`${page.url}?hideHeader=true&theme=${page.theme}`}
        // The notes are on an origin of their own, so they can't lift the sandbox.
        // oxlint-disable-next-line react/iframe-missing-sandbox
        sandbox="allow-scripts allow-same-origin"
        className="size-full rounded-2 border"
      />
    </Dialog>
  );
}
