import { findBrowser } from "#host/desktop/browser-path.ts";

/**
 * For tests that only need pages. Without its own windows a browser starts with a third of the processor's time,
 * and a test of the screens takes a sixth less. Debian has such a build.
 */
export const headlessBrowser = findBrowser("/usr/lib/chromium/chromium-headless-shell")?.path;

/** Flags that save the tests a tenth of the browser's time. Benchmarks run without them. */
export const testBrowserFlags = [
  // A test's page ends before optimising its code has paid off.
  "--js-flags=--no-turbofan --no-maglev --min-semi-space-size=16",
  // Nor has keeping its compiled code for the next page, which takes a seventh of the screens' tests.
  "--v8-cache-options=none",
  // A test's display has no graphics card.
  "--disable-gpu",
];
