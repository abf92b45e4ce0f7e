/*
 * Shows a bar that asks for consent to usage data and stores the answer in the settings. Accepting
 * and rejecting both go through the settings update, and the bar disappears once the stored value
 * is no longer "unset". Postponing touches just an atom in memory, so the question returns after a
 * reload.
 */
import { atom, useAtom } from "jotai";
import { Button } from "#ui/kit/button.tsx";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { helpServices } from "#ui/base/help-services.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * Kept at module level and not in component state, so that leaving the home screen and coming back
 * does not bring the banner up again.
 */
const homeConsentBannerDismissedAtom = atom(false);

/** Asks for usage data until the user decides; "Later" hides it for the life of the window. */
export function TelemetryConsentBanner() {
  const { t } = useTranslator("settings");
  const { settings, updateSettings } = useSettings();
  const [isDismissed, setDismissed] = useAtom(homeConsentBannerDismissedAtom);
  // While the settings are loading the value is undefined, which also differs from "unset", so the
  // banner does not flash up for users who have already decided.
  if (settings?.telemetryConsent !== "unset" || isDismissed) return null;
  // Nothing is hidden here: the banner follows the stored value. A failed update is swallowed
  // without a message, and the user can answer again as long as the value stays "unset".
  const decide = (telemetryConsent: "opted_in" | "opted_out") =>
    void updateSettings({ telemetryConsent }).catch(() => {});
  // Without a documentation address the "learn more" button is left out.
  const { documentation } = helpServices;
  return (
    <aside
      aria-label={t("chat:composer.home.usageData")}
      className="flex shrink-0 flex-wrap items-center gap-2 border-t bg-sunken px-4 py-2 text-small"
    >
      <p className="min-w-sm flex-1 text-2">
        <b className="font-semibold text-1">{t("telemetry.helpImprove")}</b>{" "}
        {t("telemetry.noCodeOrMessages")}{" "}
        {documentation && (
          <button
            type="button"
            className="text-accent hover:underline"
            onClick={() => openExternalUrl(`${documentation}/policies/privacy-policy`)}
          >
            {t("telemetry.learnMore")}
          </button>
        )}
      </p>
      <Button
        size="sm"
        variant="ink"
        data-testid="telemetry-accept-button"
        onClick={() => decide("opted_in")}
      >
        {t("telemetry.accept")}
      </Button>
      <Button size="sm" data-testid="telemetry-reject-button" onClick={() => decide("opted_out")}>
        {t("telemetry.reject")}
      </Button>
      <Button
        size="sm"
        variant="ghost"
        data-testid="telemetry-later-button"
        onClick={() => setDismissed(true)}
      >
        {t("telemetry.later")}
      </Button>
    </aside>
  );
}
