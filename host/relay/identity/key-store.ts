import { existsSync } from "node:fs";
import type { MobileDevice } from "#bridge/contracts/morvint.ts";
import { createLogger } from "#host/base/logging.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";
import { decryptSecret, encryptSecret } from "#host/core/settings/index.ts";
import {
  defaultDeviceName,
  type DeviceIdentityFile,
  locateIdentityFile,
  readIdentityFile,
  type StoredGrant,
  writeIdentityFile,
} from "./identity-file.ts";
import { generateIdentityKeys } from "./keys.ts";

const log = createLogger("morvint-keystore");

/** Earlier versions gave every machine one of these. */
const placeholderNames = new Set(["Velkrin Studio Desktop", "My MacBook Pro", "My Laptop"]);

/** How far a phone's clock may be behind this machine's when it is paired. */
const clockToleranceMs = 2 * 60_000;

/** The control plane begins every device access token with it. */
export const deviceTokenPrefix = (): string => process.env.MORVINT_DEVICE_TOKEN_PREFIX || "mdt_";

export const hasExpired = ({ expiresAt }: StoredGrant): boolean =>
  Boolean(expiresAt) && !(Date.parse(expiresAt ?? "") > Date.now());

/**
 * This machine's keys, its enrolment and the grants of its controllers. The identity is loaded or
 * made at the first use, since the secret store is not open before.
 */
export class KeyStore {
  #path: string | undefined;
  #loaded: DeviceIdentityFile | undefined;
  /** By their encrypted text. */
  readonly #secrets = new Map<string, string>();

  constructor(path?: string) {
    this.#path = path;
  }

  getDeviceId(): string | null {
    return this.#record.deviceId;
  }

  getDeviceName(): string {
    const name = this.#record.deviceName;
    return name && !placeholderNames.has(name) ? name : defaultDeviceName();
  }

  setDeviceName(deviceName: string): void {
    this.#save({ deviceName });
  }

  /** Empty in an installation without a control plane. */
  getCloudUrl(): string {
    return this.#record.cloudUrl || (serviceAddress("mobileCloud") ?? "");
  }

  setCloudUrl(cloudUrl: string): void {
    this.#save({ cloudUrl });
  }

  getAccountEmail(): string | null {
    return this.#record.accountEmail ?? null;
  }

  isAutoTrustAccountDevices(): boolean {
    return this.#record.autoTrustAccountDevices ?? true;
  }

  getPublicKeys(): { signingPublicKey: string; encryptionPublicKey: string } {
    const { signingPublicKey, encryptionPublicKey } = this.#record;
    return { signingPublicKey, encryptionPublicKey };
  }

  getEncryptionPrivateKey(): string | null {
    const stored = this.#record.encryptedEncryptionPrivateKey;
    return this.#decrypt(stored, "encryptionPrivateKey", ["x25519-priv:", "p256-priv:"]);
  }

  /** Null while not enrolled. Asking makes no identity on a machine that has none. */
  getEnrolment(): { deviceId: string; accessToken: string } | null {
    if (!this.#loaded && !existsSync(this.#file)) return null;
    const { deviceId, encryptedDeviceAccessToken: stored } = this.#record;
    if (!deviceId || !stored) return null;
    const accessToken = this.#decrypt(stored, "device access token", [deviceTokenPrefix()]);
    return accessToken === null ? null : { deviceId, accessToken };
  }

  isEnrolled(): boolean {
    return this.getEnrolment() !== null;
  }

  saveEnrolledDevice(
    { deviceId, name }: Pick<MobileDevice, "deviceId" | "name">,
    accessToken: string,
    accountEmail?: string,
  ): void {
    this.#save({
      deviceId,
      deviceName: name,
      cloudUrl: this.getCloudUrl(),
      encryptedDeviceAccessToken: encryptSecret(accessToken),
      ...(accountEmail && { accountEmail }),
    });
    log.info(`Desktop Host registered with deviceId: ${deviceId}`);
  }

  /** The keys stay, so that the next enrolment registers the same ones. */
  resetRegistration(): void {
    this.#secrets.clear();
    this.#save({
      deviceId: null,
      accountEmail: null,
      encryptedDeviceAccessToken: null,
      grants: [],
    });
  }

  getGrants(): readonly StoredGrant[] {
    return this.#record.grants;
  }

  /**
   * Replaces the controller's earlier grants, so that one revocation shuts it out. Its key outlasts
   * them, and a logout too: what the relay has kept from before this pairing must not count.
   */
  addPairedGrant(grant: StoredGrant): void {
    let lastMessageAt = Date.now() - clockToleranceMs;
    for (const earlier of this.getGrants()) {
      if (earlier.controllerDeviceId !== grant.controllerDeviceId) continue;
      lastMessageAt = Math.max(lastMessageAt, earlier.lastMessageAt ?? 0);
      if (earlier.status === "active") this.revokeGrant(earlier.grantId);
    }
    this.addOrUpdateGrant({ ...grant, lastMessageAt });
  }

  addOrUpdateGrant(grant: StoredGrant): void {
    const { grants } = this.#record;
    const index = grants.findIndex(({ grantId }) => grantId === grant.grantId);
    this.#save({ grants: index === -1 ? [...grants, grant] : grants.with(index, grant) });
  }

  revokeGrant(grantId: string): void {
    const grant = this.getGrants().find((one) => one.grantId === grantId);
    if (!grant) return;
    this.addOrUpdateGrant({ ...grant, status: "revoked", revokedAt: new Date().toISOString() });
    log.info(`Revoked grant ${grantId}`);
  }

  /** Only an approved pairing admits: the control plane can't yet confirm a device's account. */
  findActiveGrant(controllerDeviceId: string): StoredGrant | undefined {
    return this.getGrants().findLast(
      (grant) =>
        grant.controllerDeviceId === controllerDeviceId &&
        grant.status === "active" &&
        !grant.revokedAt &&
        !hasExpired(grant),
    );
  }

  isControllerAllowed(controllerDeviceId: string): boolean {
    return this.findActiveGrant(controllerDeviceId) !== undefined;
  }

  get #file(): string {
    return (this.#path ??= locateIdentityFile());
  }

  get #record(): DeviceIdentityFile {
    return (this.#loaded ??= readIdentityFile(this.#file) ?? this.#createIdentity());
  }

  #createIdentity(): DeviceIdentityFile {
    log.info("Generating new persistent identity keys for Desktop Host");
    const keys = generateIdentityKeys();
    const record = {
      version: 1,
      deviceId: null,
      deviceName: defaultDeviceName(),
      cloudUrl: serviceAddress("mobileCloud") ?? "",
      encryptedDeviceAccessToken: null,
      signingPublicKey: keys.signingPublicKey,
      encryptedSigningPrivateKey: encryptSecret(keys.signingPrivateKey),
      encryptionPublicKey: keys.encryptionPublicKey,
      encryptedEncryptionPrivateKey: encryptSecret(keys.encryptionPrivateKey),
      grants: [],
    };
    writeIdentityFile(this.#file, record);
    return record;
  }

  #save(changes: Partial<DeviceIdentityFile>): void {
    this.#loaded = { ...this.#record, ...changes };
    writeIdentityFile(this.#file, this.#loaded);
  }

  #decrypt(stored: string, name: string, prefixes: string[]): string | null {
    try {
      const secret = this.#secrets.get(stored) ?? decryptSecret(stored);
      if (prefixes.some((prefix) => secret.startsWith(prefix))) {
        this.#secrets.set(stored, secret);
        return secret;
      }
      log.warn(`The decrypted ${name} is invalid`);
    } catch (error) {
      log.error(`Failed to decrypt ${name}`, error);
    }
    return null;
  }
}
