/** Flags that save the tests a tenth of the browser's time. Benchmarks run without them. */
export const testBrowserFlags = [
  // A test's page ends before optimising its code has paid off.
  "--js-flags=--no-turbofan --no-maglev --min-semi-space-size=16",
  // A test's display has no graphics card.
  "--disable-gpu",
];
