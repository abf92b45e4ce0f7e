/*
 * Shows a warning when the selected app's status reports a legacy key, and offers to switch the
 * key or skip the warning. The status hook is enabled once the settings count as connected and the
 * app has a project id. Skipped app ids sit in a module-level atom, so a skip outlasts an unmount
 * of the banner and leaves other apps' warnings alone.
 */
import { atom, useAtom, useAtomValue } from "jotai";
import { KeyRound } from "lucide-react";
import { memo } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { isSupabaseConnected } from "#bridge/shared/settings/derived.ts";
import {
  useSupabaseLegacyKeyStatus,
  useSwitchToPublishableKey,
} from "#ui/base/data/use-supabase-legacy-key.ts";
import { TipBanner } from "#ui/shared/notifications/tip-banner.tsx";
import { useApp } from "#ui/base/data/use-apps.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { withMember } from "#ui/base/state/collections.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { showError, showInfo, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Not stored: the warning comes back with the next window. */
const skippedAppsAtom = atom<ReadonlySet<number>>(new Set<number>());

/** Warns that the selected app uses a kind of key that Supabase is retiring. */
export const SupabaseLegacyKeyBanner = memo(function SupabaseLegacyKeyBanner() {
  const { t } = useTranslator("home");
  const appId = useAtomValue(selectedAppIdAtom);
  const [skippedApps, setSkippedApps] = useAtom(skippedAppsAtom);
  const { settings } = useSettings();
  const projectId = useApp(appId).app?.supabaseProjectId;
  const enabled = isSupabaseConnected(settings) && Boolean(projectId);
  const { hasLegacyKey } = useSupabaseLegacyKeyStatus({ appId, projectId, enabled });
  const { mutateAsync: switchKey, isPending, variables } = useSwitchToPublishableKey();
  // Must stay below the hooks, whose order may not change between renders. It also narrows `appId`
  // to a number for the handlers below.
  if (appId === null || !hasLegacyKey || skippedApps.has(appId)) return null;

  const update = async () => {
    // `onEnable` discards the promise, so a failure not caught here would become an unhandled
    // rejection.
    try {
      const { outcome } = await switchKey({ appId });
      if (outcome === "switched") showSuccess(t("integrations.supabase.apiKeyUpdated"));
      else if (outcome === "already-current")
        showInfo(t("integrations.supabase.apiKeyAlreadyCurrent"));
      else showInfo(t("integrations.supabase.apiKeyNotUpdated"));
    } catch (error) {
      showError(errorMessage(error));
    }
  };
  // The pending switch may belong to another app: if the selection moves from app 3 to app 5
  // during an update, `variables.appId` is still 3 and the button for 5 stays enabled.
  const isUpdating = isPending && variables.appId === appId;
  return (
    <TipBanner
      variant="warning"
      icon={<KeyRound />}
      message={t("integrations.supabase.legacyApiKeyBanner")}
      enableLabel={t(
        isUpdating
          ? "integrations.supabase.updatingApiKey"
          : "integrations.supabase.updateApiKeyShort",
      )}
      enableDisabled={isUpdating}
      onEnable={() => void update()}
      onSkip={() => setSkippedApps(withMember(skippedApps, appId))}
      data-testid="supabase-legacy-key-banner"
    />
  );
});
