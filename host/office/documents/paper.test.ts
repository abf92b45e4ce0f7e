/*
 * The paper is chosen once, while its module loads, so each case sets the locale before importing
 * and resets the modules afterwards.
 */
import { afterEach, expect, test, vi } from "vitest";

afterEach(() => {
  vi.unstubAllEnvs();
  vi.resetModules();
});

test.each([
  ["lt_LT.UTF-8", 9, 16_838],
  ["en_GB.UTF-8", 9, 16_838],
  ["fr_CA.UTF-8", 1, 15_840],
  ["en_US.UTF-8", 1, 15_840],
])("with %s, new files have the paper of the country", async (locale, sheetCode, height) => {
  vi.stubEnv("LC_ALL", locale);
  const { paper } = await import("./paper.ts");
  expect(paper).toMatchObject({ sheetCode, height });
});
