/** False in a browser that has no desktop notifications. */
export const hasNotifications = (): boolean => typeof Notification !== "undefined";

export const notificationPermission = (): NotificationPermission =>
  hasNotifications() ? Notification.permission : "denied";

/** Asks the user only when they have not decided yet. */
export async function requestNotificationPermission(): Promise<NotificationPermission> {
  const permission = notificationPermission();
  return permission === "default" ? Notification.requestPermission() : permission;
}

/** Returns null when the platform refuses to create it. */
export function showNotification(title: string, options: NotificationOptions): Notification | null {
  try {
    return new Notification(title, options);
  } catch (error) {
    console.error("Failed to create notification:", error);
    return null;
  }
}
