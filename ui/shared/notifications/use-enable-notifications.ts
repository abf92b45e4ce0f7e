import { useState } from "react";
import { isMacPlatform } from "#ui/kit/platform.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import {
  hasNotifications,
  requestNotificationPermission,
  showNotification,
} from "./desktop-notifications.ts";

/** Turns chat notifications on and off. Neither rejects: a failed write shows as a toast. */
export function useEnableNotifications() {
  const { settings, updateSettings } = useSettings();
  const [showMacGuide, setShowMacGuide] = useState(false);

  const store = (enableChatEventNotifications: boolean) =>
    updateSettings({ enableChatEventNotifications }).then(
      () => true,
      () => false,
    );

  const enable = async () => {
    if (!hasNotifications()) return;
    if ((await requestNotificationPermission()) === "granted") {
      if (!(await store(true))) return;
      sendTestNotification();
    }
    // Also after a success: macOS may hold the notification back without telling the browser.
    if (isMacPlatform()) setShowMacGuide(true);
  };

  return {
    isEnabled: settings?.enableChatEventNotifications === true,
    enable,
    disable: () => store(false),
    showMacGuide,
    setShowMacGuide,
  };
}

function sendTestNotification(): void {
  showNotification("Morvint Studio", {
    body: String(phrase("home:shared.notifications.notificationsWorkingYoullNotified")),
  });
}
