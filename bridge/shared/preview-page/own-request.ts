/**
 * Marks a request that is not the app's, for the service worker that reports those. Servers of other
 * origins refuse an unknown header, but take any referrer.
 */
export const ownRequest = {
  referrer: "/morvint-own-request",
  referrerPolicy: "unsafe-url",
} as const;

/** After this, a picture of the page does without a file. That of a camera never ends. */
export const pictureFileTimeoutMs = 10_000;
