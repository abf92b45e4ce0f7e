import type { QueryClient } from "@tanstack/react-query";
import type { AppDetails } from "#bridge/contracts/app.ts";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { queryKeys } from "#ui/base/query-keys.ts";

interface BackgroundNotification {
  /** Its name is the title, if this window has it at hand. */
  appId: number | null;
  queryClient: QueryClient;
  settings: Pick<UserSettings, "enableChatEventNotifications"> | null;
  body: string;
  /** Every window says the same, and of one tag the desktop shows one notification. */
  tag: string;
  /** Stays until the user has answered it. */
  requireInteraction: boolean;
}

/** Tells a user who works in another window, if the user wants to be told. */
export function notifyIfUnfocused({
  appId,
  queryClient,
  settings,
  body,
  tag,
  requireInteraction,
}: BackgroundNotification): void {
  if (settings?.enableChatEventNotifications !== true) return;
  if (Notification.permission !== "granted" || document.hasFocus()) return;
  const app =
    appId === null
      ? undefined
      : queryClient.getQueryData<AppDetails>(queryKeys.apps.detail({ appId }));
  // oxlint-disable-next-line no-new
  new Notification(app?.name ?? "Morvint Studio", {
    body,
    requireInteraction,
    tag,
  });
}
