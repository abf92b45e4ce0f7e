/**
 * Marks a request that is not the app's, for the service worker that reports those. Servers of other
 * origins refuse an unknown header, but take any referrer.
 */
export const ownRequest = {
  referrer: "/morvint-own-request",
  referrerPolicy: "unsafe-url",
} as const;
