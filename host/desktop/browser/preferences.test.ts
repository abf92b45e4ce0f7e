/*
 * Checks that `seedPreferences` adds its settings to an existing Preferences file and leaves the
 * rest of it alone.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { seedPreferences } from "./preferences.ts";

test("also a profile of an earlier version looks up no site beforehand, and keeps the rest", () => {
  const profile = mkdtempSync(join(tmpdir(), "morvint-profile-"));
  onTestFinished(() => rmSync(profile, { recursive: true }));
  const file = join(profile, "Default", "Preferences");
  const read = () => JSON.parse(readFileSync(file, "utf8"));
  mkdirSync(join(profile, "Default"));
  // `translate.enabled` is the opposite of what a new profile gets, so a file begun anew from the
  // defaults would fail the test.
  writeFileSync(file, JSON.stringify({ net: { kept: 1 }, translate: { enabled: true } }));
  seedPreferences(profile);
  expect(read()).toMatchObject({
    profile: { cookie_controls_mode: 0 },
    net: { kept: 1, network_prediction_options: 2 },
    translate: { enabled: true },
  });
});
