/*
 * Offers notifications above the composer once the settings are loaded, unless they are enabled or
 * the user has skipped the offer, which is stored in the settings.
 */
import { Bell } from "lucide-react";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { MacNotificationHelp } from "#ui/shared/notifications/mac-notification-help.tsx";
import { TipBanner } from "#ui/shared/notifications/tip-banner.tsx";
import { useEnableNotifications } from "#ui/shared/notifications/use-enable-notifications.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

export function NotificationTipBanner() {
  const { t } = useTranslator("home");
  const { settings, updateSettings } = useSettings();
  const { isEnabled, enable, showMacGuide, setShowMacGuide } = useEnableNotifications();
  // The Mac guide stands outside the banner's condition, so it can stay open after the banner
  // goes. A skip that fails to save is ignored without a message.
  return (
    <>
      {settings && !isEnabled && !settings.skipNotificationBanner && (
        <TipBanner
          data-testid="notification-tip-banner"
          icon={<Bell />}
          message={t("app.chatPage.getNotifiedAboutChat")}
          enableLabel={t("app.chatPage.enable")}
          onEnable={() => void enable()}
          onSkip={() => void updateSettings({ skipNotificationBanner: true }).catch(() => {})}
        />
      )}
      <MacNotificationHelp open={showMacGuide} onClose={() => setShowMacGuide(false)} />
    </>
  );
}
