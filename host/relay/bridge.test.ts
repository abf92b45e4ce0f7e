/*
 * Exercises the mobile host from the window's side: requests go to a real test host, which talks
 * to an imitation of the cloud over HTTP and sockets. Failures are staged by scripting a reply for
 * a matching path, or by dropping or silencing the sockets. Host and cloud are shared by the
 * tests, so each test ends with a logout and a server reset. Timers are faked just where a test
 * has to skip a waiting time.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import {
  type MobileHostStatus,
  morvintContracts as morvint,
  morvintEvents,
} from "#bridge/contracts/morvint.ts";
import { startTestHost } from "#testing/host.ts";
import { TestPhone } from "#testing/phone.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import {
  cloudAccount,
  deviceAccessToken,
  hostDevice,
  MobileCloud,
} from "#testing/services/mobile-cloud.ts";

const cloud = new MobileCloud();
const server = serveForTests(cloud);
const { window, subsystems } = startTestHost();

const status = () => window.request(morvint.getStatus, undefined);
const startLogin = () => window.request(morvint.startBrowserLogin, {});
/**
 * A login returns before the relay is connected, so tests that need the connection have to poll
 * for it.
 */
const connected = () => vi.waitUntil(async () => (await status()).isRelayConnected);

async function logIn(): Promise<void> {
  await window.request(morvint.directLogin, cloudAccount);
  await connected();
}

afterEach(async () => {
  // Real timers come back first, so that the logout doesn't run on a clock that nobody advances.
  vi.useRealTimers();
  await window.request(morvint.logout, undefined);
  server.reset();
});

test("without an address nothing connects", async () => {
  vi.stubEnv("MORVINT_CLOUD_URL", "");
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await status()).toMatchObject({ enrolled: false, cloudUrl: "", lastError: null });
  await expect(startLogin()).rejects.toThrow("MORVINT_CLOUD_URL");
  // Connecting without an enrolment resolves instead of failing, so the empty request list is what
  // shows that nothing was sent.
  await window.request(morvint.connectRelay, undefined);
  expect(server.requests).toEqual([]);
});

test("a browser login accepts only its own state, and the keys outlast a logout", async () => {
  // Starting the second login ends the first. The callback below therefore reaches the second
  // listener with an outdated state and gets a 400, which leaves the second login pending.
  const first = await startLogin();
  const { authUrl, sessionId } = await startLogin();
  // Other users of the machine see the address as the browser starts.
  expect(authUrl).not.toContain(sessionId);
  const callback = `${authUrl}callback?token=user-token&state=${first.sessionId}`;
  expect((await fetch(callback)).status).toBe(400);
  // Fetch follows the redirects as a browser would: from the local address to the cloud's login
  // page, and on to the local callback, which serves this text.
  expect(await (await fetch(authUrl)).text()).toContain("Authentication Successful");
  await connected();

  const key = cloud.hostPublicKey;
  await window.request(morvint.logout, undefined);
  await logIn();
  expect(cloud.hostPublicKey).toBe(key);
});

test("a login that the browser refuses is over, and says why", async () => {
  const { authUrl, sessionId } = await startLogin();
  // The state must be right even for an error, because the callback checks it before it reads
  // anything else.
  await fetch(`${authUrl}callback?error=Account%20locked&state=${sessionId}`);
  expect(await status()).toMatchObject({ enrolled: false, lastError: "Account locked" });
});

test("a login never sends its token to a port that another program holds", async () => {
  // Port 0 lets the system choose a free port. The login is then told to use that same port, fails
  // to listen there and falls back to another one.
  const stranger = createServer().listen(0, "127.0.0.1");
  await once(stranger, "listening");
  onTestFinished(() => void stranger.close());
  const { port } = stranger.address() as AddressInfo;
  vi.stubEnv("MORVINT_LOGIN_PORT", String(port));
  onTestFinished(() => void vi.unstubAllEnvs());
  const { authUrl } = await startLogin();
  expect(authUrl).not.toContain(`:${port}/`);
  expect(await (await fetch(authUrl)).text()).toContain("Authentication Successful");
  await connected();
});

test("a login link counts only while its login is pending", async () => {
  const follow = (state?: string) =>
    subsystems.accountLinks.completeDeepLinkLogin({
      token: deviceAccessToken,
      deviceId: "d",
      state,
    });
  // Three links are tried: one with no login pending, one with a wrong state and one with the
  // right state. Only the last may enrol the machine.
  await follow();
  const { sessionId } = await startLogin();
  await follow("studio_auth_guessed0");
  expect(await status()).toMatchObject({ enrolled: false });
  await follow(sessionId);
  expect(await status()).toMatchObject({ enrolled: true, deviceName: "Desktop Host" });
});

test("a login that the control plane has completed is found by asking", async () => {
  const { sessionId } = await startLogin();
  const check = () => window.request(morvint.checkLoginSession, { sessionId });
  expect(await check()).toMatchObject({ completed: false });
  // Scripted after the first check, so that the same session is first unfinished and then
  // completed.
  server.script(/desktop-session/, () =>
    Response.json({
      status: "completed",
      device: hostDevice,
      deviceAccessToken,
      user: cloudAccount,
    }),
  );
  expect(await check()).toMatchObject({
    completed: true,
    status: { accountEmail: cloudAccount.email },
  });
});

test("refusals reach the window with their reason and kind", async () => {
  await expect(
    window.request(morvint.directLogin, { username: "ada", password: "wrong" }),
  ).rejects.toMatchObject({ message: "Login failed (401): Wrong password", kind: "auth" });

  const message = "Device registration failed (400): Unknown enrolment code";
  await expect(window.request(morvint.enrollDevice, { enrollmentCode: "x" })).rejects.toMatchObject(
    {
      message,
      kind: "validation",
    },
  );
  // A failed enrolment is also kept as the last error, while a failed direct login only rejects
  // the request.
  expect(await status()).toMatchObject({ enrolled: false, lastError: message });

  await logIn();
  // The host hasn't heard of this pairing yet. Approving it polls the list first, which is why one
  // pairing is pending after the wrong code was refused.
  const wrong = { pairingId: new TestPhone(cloud).requestPairing(), verificationCode: "0" };
  await expect(window.request(morvint.approvePairing, wrong)).rejects.toThrow("(400)");
  expect(await status()).toMatchObject({ activeGrantsCount: 0, pendingPairingsCount: 1 });
});

test("a pairing that has run out is no longer listed as active", async () => {
  await logIn();
  // The grant ran out one second after the epoch, yet the cloud's reply still calls it active. The
  // host has to compare the dates itself.
  const times = { createdAt: new Date(0), expiresAt: new Date(1_000), revokedAt: null };
  const devices = { controllerDeviceId: "phone", hostDeviceId: hostDevice.deviceId };
  const grant = { grantId: "grant", ...devices, status: "active", ...times };
  server.script(/approve/, () => Response.json({ grant }));
  const code = { pairingId: "pairing", verificationCode: "1" };
  await window.request(morvint.approvePairing, code);
  const { grants } = await window.request(morvint.listGrants, undefined);
  expect(grants).toMatchObject([{ grantId: "grant", status: "expired" }]);
});

test("without sockets, an error is forgotten once the relay answers again", async () => {
  cloud.acceptsSockets = false;
  onTestFinished(() => void (cloud.acceptsSockets = true));
  await logIn();
  server.script(/relay\/messages/, () => new Response("Down", { status: 503 }));
  // Looks through all the events sent to the window, since the next successful poll may clear the
  // error before a status request could see it.
  const errors = () =>
    window
      .received(morvintEvents.statusChanged.channel)
      .map((sent) => (sent as MobileHostStatus).lastError);
  await expect.poll(errors).toContain("HTTP relay poll failed (503)");
  await expect.poll(async () => (await status()).lastError).toBeNull();
});

test("a connection on which nothing arrives any more is made anew", async () => {
  // Faked before the login, so that intervals started by the new connection already run on the
  // fake clock.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  await logIn();
  cloud.silenceSockets();
  vi.advanceTimersByTime(60_000);
  await vi.waitUntil(async () => !(await status()).isRelayConnected);
});

test("a lost connection is tried again every ten seconds, until the user disconnects", async () => {
  await logIn();
  // Faked only after the login, which can thus connect in real time. The retry timer is set later,
  // once the sockets drop.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const refuseTicket = () => server.script(/tickets/, () => new Response("Down", { status: 503 }));
  // With fake timers, each check of waitFor moves the clock on by its interval. One millisecond
  // keeps the waiting itself from using up the ten seconds before a retry.
  const statusBecomes = (fields: object) =>
    vi.waitFor(async () => expect(await status()).toMatchObject(fields), { interval: 1 });
  refuseTicket();
  cloud.dropSockets();
  await statusBecomes({ isRelayConnected: false });
  // The first retry, after ten seconds, meets the refused ticket. The second, ten seconds later,
  // gets through and clears the error.
  vi.advanceTimersByTime(10_000);
  await statusBecomes({ lastError: "Ticket acquisition failed (503): Down" });
  vi.advanceTimersByTime(10_000);
  await statusBecomes({ isRelayConnected: true, lastError: null });

  refuseTicket();
  await expect(window.request(morvint.connectRelay, undefined)).rejects.toThrow("Down");
  await window.request(morvint.disconnectRelay, undefined);
  // The spy is set after the disconnect, so it counts only what a leftover retry would send during
  // two full retry periods.
  const fetched = vi.spyOn(globalThis, "fetch");
  onTestFinished(() => fetched.mockRestore());
  // The async variant lets promises settle between timers, so a retry would get as far as its
  // fetch.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(fetched).not.toHaveBeenCalled();
});
