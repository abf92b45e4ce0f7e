import { Bell } from "lucide-react";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { MacNotificationHelp } from "#ui/shared/notifications/mac-notification-help.tsx";
import { TipBanner } from "#ui/shared/notifications/tip-banner.tsx";
import { useEnableNotifications } from "#ui/shared/notifications/use-enable-notifications.ts";

export function NotificationTipBanner() {
  const { settings, updateSettings } = useSettings();
  const { isEnabled, enable, showMacGuide, setShowMacGuide } = useEnableNotifications();
  return (
    <>
      {settings && !isEnabled && !settings.skipNotificationBanner && (
        <TipBanner
          data-testid="notification-tip-banner"
          icon={<Bell />}
          message="Get notified about chat events."
          enableLabel="Enable"
          onEnable={() => void enable()}
          onSkip={() => void updateSettings({ skipNotificationBanner: true }).catch(() => {})}
        />
      )}
      <MacNotificationHelp open={showMacGuide} onClose={() => setShowMacGuide(false)} />
    </>
  );
}
