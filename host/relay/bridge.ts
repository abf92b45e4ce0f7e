/*
 * Joins the key store, the control plane and the relay connection into the one object that knows
 * whether this machine is enrolled and reachable. Each way to log in ends in `loginWithDevice`,
 * which stores the device, starts the relay connection and reports. The enrolment and the grants
 * live in the key store; held here are just the pending pairings, the current browser login, the
 * last error and the time of the last connection. Changes are announced through `#report`, which
 * sends listeners a full status rather than a difference.
 */
import { EventEmitter } from "node:events";
import {
  type DeviceGrant,
  deviceGrantSchema,
  type MobileHostStatus,
  type PairingRequest,
  pairingRequestSchema,
} from "#bridge/contracts/morvint.ts";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import type { DeepLinkLogin } from "#host/core/deep-links.ts";
import { BrowserLogin } from "./browser-login.ts";
import { deviceTokenPrefix, hasExpired, type KeyStore } from "./identity/key-store.ts";
import {
  ControlPlaneClient,
  type Enrolment,
  type PendingPairing,
} from "./transport/control-plane.ts";
import type { RelayClient } from "./transport/relay-client.ts";

const log = createLogger("morvint-bridge");

/** What is saved of a login, also when it then fails. */
interface LoginOptions {
  deviceName?: string;
  cloudUrl?: string;
}

/** Enrols this machine with the control plane, pairs phones with it, and reports its status. */
export class MobileHostBridge extends EventEmitter<{
  "status-changed": [MobileHostStatus];
  "pairing-requested": [PairingRequest];
}> {
  readonly #keyStore: KeyStore;
  readonly #relay: RelayClient;
  /**
   * The list from the last successful poll, less what was approved since. The next poll compares
   * against it to tell which pairings are new.
   */
  #pendingPairings: PendingPairing[] = [];
  /**
   * Stays set after the login has ended; from then on its `accepts` refuses every state.
   */
  #browserLogin: BrowserLogin | undefined;
  #lastError: string | null = null;
  /**
   * An ISO time, which outlasts both a disconnect and a logout.
   */
  #lastConnectedAt: string | null = null;

  constructor(keyStore: KeyStore, relay: RelayClient) {
    super();
    this.#keyStore = keyStore;
    this.#relay = relay;
    relay.on("ready", () => {
      this.#lastConnectedAt = new Date().toISOString();
      this.#report(null);
    });
    // Passes no error, so the reason given by an earlier failure stays visible while the relay is
    // disconnected.
    relay.on("disconnected", () => this.#report());
    relay.on("failure", (message) => this.#report(message));
  }

  getStatus(): MobileHostStatus {
    const keyStore = this.#keyStore;
    return {
      enrolled: keyStore.isEnrolled(),
      deviceId: keyStore.getDeviceId(),
      deviceName: keyStore.getDeviceName(),
      cloudUrl: keyStore.getCloudUrl(),
      isRelayConnected: this.#relay.isConnected(),
      activeGrantsCount: keyStore.getGrants().filter(({ status }) => status === "active").length,
      pendingPairingsCount: this.#pendingPairings.length,
      lastConnectedAt: this.#lastConnectedAt,
      lastError: this.#lastError,
      accountEmail: keyStore.getAccountEmail(),
      autoTrustAccountDevices: keyStore.isAutoTrustAccountDevices(),
    };
  }

  async enrollDevice(options: LoginOptions & { enrollmentCode?: string }) {
    // Outside the try block: an invalid address is thrown to the caller but doesn't become the
    // last error.
    this.#saveOptions(options);
    try {
      return this.loginWithDevice(await this.#register({ enrollmentCode: options.enrollmentCode }));
    } catch (error) {
      this.#report(errorMessage(error));
      throw error;
    }
  }

  async directLogin(options: LoginOptions & { username: string; password: string }) {
    this.#saveOptions(options);
    const { username, password } = options;
    // Two steps: the password buys a user access token, and that token then registers the device.
    // A failure in either reaches the caller only, not the status.
    const { userAccessToken, user } = await this.#controlPlane.directLogin({ username, password });
    const account = user?.email || user?.username || undefined;
    return this.loginWithDevice(await this.#register({ userAccessToken }), account);
  }

  async startBrowserLogin(options: LoginOptions): Promise<{ sessionId: string; authUrl: string }> {
    this.#saveOptions(options);
    // Read before the earlier login is ended, so that a failure over the address leaves that login
    // pending.
    const { baseUrl } = this.#controlPlane;
    this.#browserLogin?.end();
    const login = new BrowserLogin(({ token, error }) => {
      // Nobody waits for this promise, so `#completeBrowserLogin` has to handle its own errors.
      if (token) void this.#completeBrowserLogin(token);
      else this.#report(error);
    });
    // Set before the listener is up, so that a logout or a newer login arriving meanwhile finds
    // this login to end.
    this.#browserLogin = login;
    this.#report(null);
    return { sessionId: login.state, authUrl: await login.start(baseUrl) };
  }

  async checkLoginSession(sessionId: string) {
    // Once the machine is enrolled, by whichever route, the control plane is no longer asked and
    // the answer is `completed`.
    if (!this.#keyStore.isEnrolled()) {
      const login = await this.#controlPlane.checkAuthSession(sessionId);
      if (login) this.loginWithDevice(login, login.user?.email ?? undefined);
    }
    const status = this.getStatus();
    return { completed: status.enrolled, status };
  }

  /** Any page can open such a link, so it must carry the state of the pending login. */
  completeDeepLinkLogin({ token, deviceId, deviceName, email, state }: DeepLinkLogin): void {
    if (!this.#browserLogin?.accepts(state)) {
      log.warn("Ignored a login link that belongs to no pending login");
      return;
    }
    const device = { deviceId, name: deviceName ?? "Desktop Host" };
    this.loginWithDevice({ device, deviceAccessToken: token }, email);
  }

  /** A relay that can't be reached does not fail the login. */
  loginWithDevice({ device, deviceAccessToken }: Enrolment, email?: string): MobileHostStatus {
    // Checked before anything changes: a bad token leaves the pending login and the stored
    // enrolment as they were.
    if (!deviceAccessToken.startsWith(deviceTokenPrefix()))
      throw new VelkrinStudioError("The device access token is invalid", ErrorKind.External);
    // Whichever route completed the login, the browser's callback and link must not count a second
    // time.
    this.#browserLogin?.end();
    this.#keyStore.saveEnrolledDevice(device, deviceAccessToken, email);
    this.#relay.connectInBackground();
    return this.#report(null);
  }

  logout(): void {
    this.#browserLogin?.end();
    this.#relay.disconnect("User logged out");
    this.#keyStore.resetRegistration();
    this.#pendingPairings = [];
    this.#report(null);
  }

  /** After a failure it returns the list that it had before. */
  async pollPendingPairings(): Promise<PairingRequest[]> {
    const enrolment = this.#keyStore.getEnrolment();
    if (!enrolment) return [];
    try {
      const pairings = await this.#controlPlane.listPendingPairings(enrolment.accessToken);
      // With A known and A and B fetched, only B is announced. If A has gone and B is new, the
      // lengths are equal, but `added` still triggers the report.
      const known = new Set(this.#pendingPairings.map(({ pairingId }) => pairingId));
      const added = pairings.filter(({ pairingId }) => !known.has(pairingId));
      // Stored before the events go out, so that a listener which asks for the status or approves
      // at once finds the new pairing.
      this.#pendingPairings = pairings;
      for (const pairing of added)
        this.emit("pairing-requested", pairingRequestSchema.parse(pairing));
      // Windows ask again after a status change, so reporting every poll would never end.
      if (added.length > 0 || pairings.length !== known.size) this.#report();
    } catch (error) {
      log.warn("Failed to poll pending pairings:", errorMessage(error));
    }
    return this.#pendingPairings.map((pairing) => pairingRequestSchema.parse(pairing));
  }

  async approvePairing(pairingId: string, verificationCode: string): Promise<DeviceGrant> {
    const token = this.#keyStore.getEnrolment()?.accessToken;
    if (!token) {
      const text = "Host device is not registered with Morvint Cloud";
      throw new VelkrinStudioError(text, ErrorKind.Precondition);
    }
    // A function, because the list may have been replaced by the poll on the next line and must be
    // searched again.
    const findPairing = () => this.#pendingPairings.find((one) => one.pairingId === pairingId);
    // The poll swallows its own failures. If the pairing stays unknown, approval goes on and the
    // grant is stored without the phone's name and key.
    if (!findPairing()) await this.pollPendingPairings();
    const { encryptionPublicKey, name } = findPairing()?.controllerDevice ?? {};
    // A wrong code throws here, before anything is stored, so the pairing stays pending and can be
    // tried again.
    const { grant } = await this.#controlPlane.approvePairing(token, pairingId, verificationCode);
    this.#keyStore.addPairedGrant({
      ...grant,
      controllerName: name,
      encryptionPublicKey: encryptionPublicKey ?? undefined,
    });
    this.#pendingPairings = this.#pendingPairings.filter((one) => one.pairingId !== pairingId);
    log.info(`Pairing approved! Active grant: ${grant.grantId}`);
    this.#report();
    return grant;
  }

  getGrants(): DeviceGrant[] {
    return this.#keyStore.getGrants().map((grant) => {
      // Expiry is worked out on reading and isn't written back. A status other than active is
      // passed on as it is, even past the expiry date.
      const { status, ...shown } = deviceGrantSchema.parse(grant);
      return { ...shown, status: status === "active" && hasExpired(grant) ? "expired" : status };
    });
  }

  /** The control plane is not told. */
  revokeGrant(grantId: string): void {
    this.#keyStore.revokeGrant(grantId);
    this.#report();
  }

  connectRelay(): Promise<void> {
    return this.#relay.connect();
  }

  disconnectRelay(): void {
    // The enrolment stays, so `connectRelay` can connect again without a new login.
    this.#relay.disconnect("User disconnected");
    this.#report();
  }

  /**
   * Unlike a logout, this leaves the stored enrolment in place.
   */
  dispose(): void {
    this.#browserLogin?.end();
    this.#relay.disconnect("Bridge disposed");
    this.removeAllListeners();
  }

  get #controlPlane(): ControlPlaneClient {
    // A new client for each use, so that a changed cloud address applies from the next request on.
    return new ControlPlaneClient(this.#keyStore.getCloudUrl());
  }

  #saveOptions({ deviceName, cloudUrl }: LoginOptions): void {
    // `URL.parse` gives null for text that is no address, which then fails the pattern just as
    // `ftp:` does. The check precedes both setters, so a refused address doesn't save the name
    // either.
    if (cloudUrl && !/^https?:$/.test(URL.parse(cloudUrl)?.protocol ?? ""))
      throw new VelkrinStudioError(
        "The cloud address must begin with http:// or https://",
        ErrorKind.Validation,
      );
    if (cloudUrl) this.#keyStore.setCloudUrl(cloudUrl);
    if (deviceName) this.#keyStore.setDeviceName(deviceName);
  }

  /**
   * The proof is either a code, sent with the device's details, or a user token, passed
   * separately.
   */
  #register(proof: { enrollmentCode?: string; userAccessToken?: string }): Promise<Enrolment> {
    return this.#controlPlane.registerDevice(
      {
        name: this.#keyStore.getDeviceName(),
        deviceType: "desktop",
        ...this.#keyStore.getPublicKeys(),
        protocolVersion: 1,
        enrollmentCode: proof.enrollmentCode,
      },
      proof.userAccessToken,
    );
  }

  async #completeBrowserLogin(userAccessToken: string): Promise<void> {
    try {
      this.loginWithDevice(await this.#register({ userAccessToken }));
    } catch (error) {
      log.error("Failed to complete device registration with user token:", error);
      this.#report(errorMessage(error));
    }
  }

  /**
   * Without an argument the last error stays; null clears it. It is stored before the status is
   * built, so that the event already carries it.
   */
  #report(lastError = this.#lastError): MobileHostStatus {
    this.#lastError = lastError;
    const status = this.getStatus();
    this.emit("status-changed", status);
    return status;
  }
}
