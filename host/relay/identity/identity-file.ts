import { copyFileSync, chmodSync, existsSync, mkdirSync, readFileSync } from "node:fs";
import { hostname } from "node:os";
import { dirname, join } from "node:path";
import { z } from "zod";
import { deviceGrantSchema } from "#bridge/contracts/morvint.ts";
import { createLogger } from "#host/base/logging.ts";
import { writeWholeFileSync } from "#host/base/write-whole-file.ts";
import { getUserDataPath } from "#host/core/folders.ts";

const log = createLogger("morvint-keystore");

const ownerOnly = 0o600;

const storedGrantSchema = deviceGrantSchema.extend({
  /** The only key with which this controller may open a session. */
  encryptionPublicKey: z.string().optional(),
  /** When the controller sent its newest message (its own clock, in milliseconds), or was paired. */
  lastMessageAt: z.number().optional(),
});
export type StoredGrant = z.infer<typeof storedGrantSchema>;

const identityFileSchema = z.object({
  version: z.number().default(1),
  deviceId: z.string().nullable().default(null),
  deviceName: z.string().nullish(),
  cloudUrl: z.string().nullish(),
  encryptedDeviceAccessToken: z.string().nullable().default(null),
  signingPublicKey: z.string().min(1),
  encryptedSigningPrivateKey: z.string().min(1),
  encryptionPublicKey: z.string(),
  encryptedEncryptionPrivateKey: z.string(),
  grants: z.array(storedGrantSchema).default([]),
  updatedAt: z.string().optional(),
  accountEmail: z.string().nullish(),
  autoTrustAccountDevices: z.boolean().optional(),
});
export type DeviceIdentityFile = z.infer<typeof identityFileSchema>;

const platformWords: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "macOS",
  win32: "Windows",
  linux: "Linux",
};

export function defaultDeviceName(): string {
  const [name, platform] = [hostname(), platformWords[process.platform] ?? "Desktop"];
  return name && name !== "localhost" ? `${name} (${platform})` : `${platform} Desktop Host`;
}

/** The file's place in the user's data; one that an earlier version wrote is copied there. */
export function locateIdentityFile(): string {
  const path = join(getUserDataPath(), "keystore", "device-identity.json");
  const legacy = join(getUserDataPath(), "morvint", "keystore.json");
  if (existsSync(path) || !existsSync(legacy)) return path;
  try {
    mkdirSync(dirname(path), { recursive: true });
    copyFileSync(legacy, path);
    chmodSync(path, ownerOnly);
    log.info(`Migrated legacy keystore from ${legacy} to ${path}`);
  } catch (error) {
    log.error("Failed to migrate legacy keystore:", error);
  }
  return path;
}

export function readIdentityFile(path: string): DeviceIdentityFile | undefined {
  if (!existsSync(path)) return undefined;
  try {
    return identityFileSchema.parse(JSON.parse(readFileSync(path, "utf8")));
  } catch (error) {
    log.error("Failed to read keystore from disk, reinitializing", error);
    return undefined;
  }
}

/** After a failure the change lasts for this run only. */
export function writeIdentityFile(path: string, record: DeviceIdentityFile): void {
  try {
    mkdirSync(dirname(path), { recursive: true });
    const text = JSON.stringify({ ...record, updatedAt: new Date().toISOString() }, null, 2);
    writeWholeFileSync(path, text, { mode: ownerOnly });
  } catch (error) {
    log.error("Failed to write keystore to disk", error);
  }
}
