import { createCipheriv, pbkdf2Sync } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { setImmediate } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { openSecretStore } from "#host/desktop/secrets.ts";
import {
  getSettingsPath,
  promptKeychainUnlockOnce,
  readSettings,
  setSecretStore,
  writeSettings,
} from "./index.ts";
import type { KeychainAddon } from "./keychain-readers.ts";
import { needsKeychainUnlock } from "./keychain-unlock.ts";
import { LegacyKeychain, type LegacyKeychainOptions } from "./legacy-keychain.ts";
import { temporarySettings } from "./test-support/test-store.ts";

const folder = temporarySettings();

/** What an earlier installation stored. */
function encryptLegacy(text: string, password: string): string {
  const key = pbkdf2Sync(password, "saltysalt", 1003, 16, "sha1");
  const cipher = createCipheriv("aes-128-cbc", key, " ".repeat(16));
  return Buffer.concat([Buffer.from("v10"), cipher.update(text), cipher.final()]).toString(
    "base64",
  );
}

/** The system's `security` command, over passwords by service. */
const securityCommand = (passwords: Record<string, string>) =>
  vi.fn((_program: string, args: string[]) => {
    const password = passwords[args[2] ?? ""];
    if (password === undefined) throw new Error("The item could not be found.");
    return `${password}\n`;
  });

const onMac = (options: LegacyKeychainOptions) =>
  new LegacyKeychain({ platform: "darwin", env: {}, loadAddon: () => null, ...options });

const ours = "velkrin-studio Safe Storage";
const shared = "Chromium Safe Storage";

test("recovers a secret with the one Keychain entry that opens it, and asks for each once", () => {
  const run = securityCommand({ [ours]: "other", [shared]: "right" });
  const keychain = onMac({ run });
  const stored = encryptLegacy("gh-tökén", "right");
  expect(keychain.recover(stored)).toBe("gh-tökén");
  expect(keychain.recover(stored)).toBe("gh-tökén");
  expect(keychain.recover(encryptLegacy("second", "right"))).toBe("second");
  expect(run.mock.calls).toEqual([
    ["security", ["find-generic-password", "-s", ours, "-a", "velkrin-studio Key", "-w"]],
    ["security", ["find-generic-password", "-s", shared, "-a", "Chromium Key", "-w"]],
  ]);
});

test.each<[string, LegacyKeychainOptions, string]>([
  ["another scheme", {}, Buffer.from("v11 and more").toString("base64")],
  ["another platform", { platform: "linux" }, encryptLegacy("text", "right")],
  [
    "recovery switched off",
    { env: { VELKRIN_STUDIO_DISABLE_SAFE_STORAGE_RECOVERY: "1" } },
    encryptLegacy("text", "right"),
  ],
])("never asks the Keychain for %s", (_, options, stored) => {
  const run = securityCommand({ [ours]: "right" });
  expect(onMac({ run, ...options }).recover(stored)).toBeNull();
  expect(run).not.toHaveBeenCalled();
});

test("recovers nothing when two entries open it", () => {
  const keychain = onMac({ run: securityCommand({ [ours]: "same", [shared]: "same" }) });
  expect(keychain.recover(encryptLegacy("text", "same"))).toBeNull();
});

test("asks once for a locked keychain, then stores what it gives under the current key", async () => {
  let locked = true;
  const addon: KeychainAddon = {
    readGenericPassword: (service) =>
      service === ours && !locked
        ? { status: 0, password: "right" }
        : { status: locked ? -25308 : -25300, password: null },
    isDefaultKeychainLocked: () => locked,
    unlockDefaultKeychain: vi.fn(() => {
      locked = false;
      return 0;
    }),
  };
  setSecretStore(openSecretStore(folder.userData, null), {
    mode: "production",
    keychain: onMac({ loadAddon: () => addon }),
  });
  writeSettings({ zoomLevel: "110" });
  const file = JSON.parse(readFileSync(getSettingsPath(), "utf8"));
  const legacy = { value: encryptLegacy("token", "right"), encryptionType: "of-older-product" };
  writeFileSync(getSettingsPath(), JSON.stringify({ ...file, githubAccessToken: legacy }));

  expect(needsKeychainUnlock()).toBe(false);
  expect(readSettings().githubAccessToken).toBeUndefined();
  expect(needsKeychainUnlock()).toBe(true);
  promptKeychainUnlockOnce();
  promptKeychainUnlockOnce();
  await setImmediate();

  setSecretStore(openSecretStore(folder.userData, null), { mode: "production" });
  expect(readSettings()).toMatchObject({ githubAccessToken: { value: "token" }, zoomLevel: "110" });
  expect(addon.unlockDefaultKeychain).toHaveBeenCalledOnce();
});

test("asks no second time when the user refuses", () => {
  const unlockDefaultKeychain = vi.fn(() => -128);
  const keychain = onMac({
    loadAddon: () => ({
      readGenericPassword: () => ({ status: -25293, password: null }),
      isDefaultKeychainLocked: () => true,
      unlockDefaultKeychain,
    }),
  });
  keychain.recover(encryptLegacy("text", "right"));
  expect([keychain.requestUnlock(), keychain.requestUnlock()]).toEqual([false, false]);
  expect(unlockDefaultKeychain).toHaveBeenCalledOnce();
});
