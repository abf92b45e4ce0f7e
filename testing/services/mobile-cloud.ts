/*
 * Plays the cloud between mobile controllers and a desktop host: HTTP routes for login, enrolment,
 * pairing and polling, and a WebSocket server on a port of its own. Tests act for the mobile side
 * through requestPairing and deliverToHost; the host speaks through respond or its socket. Frames
 * for the host go to the connected socket, or else into one queue that the next connection or poll
 * empties. Frames from the host reach #pass by either way. start has to finish before a connection
 * ticket can be issued, as the ticket names the socket server's port.
 */
import { randomUUID } from "node:crypto";
import { EventEmitter, once } from "node:events";
import type { AddressInfo } from "node:net";
import { type WebSocket, WebSocketServer } from "ws";
import type { InboundFrame, OutboundFrame } from "#host/relay/transport/frames.ts";
import { dispatch, found, Refusal, type Routes } from "./routes.ts";
import type { LocalService } from "./server.ts";

interface Context {
  query: URLSearchParams;
  token: string | undefined;
  body: Record<string, string>;
}

interface Controller {
  deviceId: string;
  name: string;
  encryptionPublicKey?: string;
}

export const cloudAccount = { username: "ada", password: "secret", email: "ada@example.com" };
export const hostDevice = { deviceId: "host-1", name: "Workshop", deviceType: "desktop" };
export const deviceAccessToken = "mdt_host-token";
export const pairingCode = "481516";
const userAccessToken = "user-token";

/** The control plane and its relay, for one account with one host. Emits what the host sends. */
export class MobileCloud extends EventEmitter<{ frame: [OutboundFrame] }> implements LocalService {
  readonly path = "/mobile";
  /** Switched off, it refuses the upgrade as some proxies do. */
  acceptsSockets = true;
  /** As the host registered it last. */
  hostPublicKey = "";
  /** Every data frame that has passed, in either direction. */
  readonly frames: (InboundFrame | OutboundFrame)[] = [];
  /**
   * Keyed by the id from requestPairing. An entry stays until its approval succeeds, so a wrong
   * code leaves it pending.
   */
  readonly #pairings = new Map<string, Controller>();
  /** For the host's next poll or connection. */
  readonly #waiting: InboundFrame[] = [];
  #sockets: WebSocketServer | undefined;
  /**
   * The latest connection. An older socket that is still open gets no more deliveries.
   */
  #host: WebSocket | undefined;

  /**
   * These answer without the device token, because the host receives that token only from the last
   * of them.
   */
  readonly #publicRoutes: Routes<Context> = {
    "GET /auth/device-login/": ({ query }) =>
      Response.redirect(
        `${query.get("redirect_uri")}?token=${userAccessToken}&state=${query.get("state")}`,
      ),
    "GET /api/v1/auth/desktop-session/": () => ({ status: "pending" }),
    "POST /api/v1/auth/login/": ({ body }) => {
      if (body.password !== cloudAccount.password) throw new Refusal(401, "Wrong password");
      return { userAccessToken, user: { email: cloudAccount.email } };
    },
    "POST /api/v1/devices/": ({ token, body }) => {
      // Enrolment needs the user token from the login, sent as the bearer token; the device token
      // does not pass here.
      if (token !== userAccessToken) throw new Refusal(400, "Unknown enrolment code");
      this.hostPublicKey = found(body.encryptionPublicKey);
      return { device: hostDevice, deviceAccessToken };
    },
  };

  /**
   * respond adds these only when the bearer token is the device's. For other callers the lines are
   * missing from the table that dispatch gets.
   */
  readonly #deviceRoutes: Routes<Context> = {
    "GET /api/v1/pairings/": () => ({
      pairings: [...this.#pairings].map(([pairingId, controller]) => ({
        pairingId,
        controllerDevice: { ...controller, deviceType: "mobile" },
        hostDevice,
        status: "pending",
        expiresAt: new Date(Date.now() + 600_000),
        approvedAt: null,
        createdAt: new Date(),
      })),
    }),
    "POST /api/v1/pairings/*/approve/": ({ body }, pairingId) => {
      const { deviceId } = found(this.#pairings.get(pairingId));
      if (body.verificationCode !== pairingCode) throw new Refusal(400, "Wrong code");
      this.#pairings.delete(pairingId);
      const grant = {
        grantId: randomUUID(),
        controllerDeviceId: deviceId,
        hostDeviceId: hostDevice.deviceId,
        status: "active",
        expiresAt: null,
        revokedAt: null,
        createdAt: new Date(),
      };
      return { grant };
    },
    "POST /api/v1/connections/tickets/": () => {
      // The server listens on port 0, so the system picks the port and only the address tells it.
      const { port } = found(this.#sockets).address() as AddressInfo;
      return { ticket: { webSocketUrl: `ws://127.0.0.1:${port}/?ticket=${randomUUID()}` } };
    },
    "POST /api/v1/relay/heartbeat/": () => ({}),
    "GET /api/v1/relay/messages/": () => ({ frames: this.#waiting.splice(0, 50) }),
    "POST /api/v1/relay/messages/": ({ body }) => this.#pass(body as unknown as OutboundFrame),
  };

  env(url: string) {
    return { MORVINT_CLOUD_URL: url, MORVINT_LOGIN_PORT: "0" };
  }

  async start(): Promise<void> {
    // Asked at each upgrade, so a test can flip the flag while the server runs. Sockets that are
    // already open stay open.
    const verifyClient = () => this.acceptsSockets;
    this.#sockets = new WebSocketServer({ host: "127.0.0.1", port: 0, verifyClient });
    this.#sockets.on("connection", (socket) => {
      const send = (frame: object) => socket.send(JSON.stringify(frame));
      this.#host = socket;
      // What comes now waits for the next connection, or for a poll.
      socket.on("close", () => {
        // A host may reconnect before its old socket has closed. Without the comparison, the late
        // close of the old one would clear the new one.
        if (this.#host === socket) this.#host = undefined;
      });
      socket.on("message", (text: Buffer) => {
        // Pings are answered and data frames acknowledged on the same socket; a pong needs no
        // reply.
        const frame = JSON.parse(text.toString()) as OutboundFrame | { type: "ping" | "pong" };
        if (frame.type === "ping") send({ type: "pong" });
        if (frame.type === "data") send(this.#pass(frame));
      });
      // The host hears "ready" before it gets any frame that was waiting.
      send({ type: "ready", relayProtocolVersion: 1, deviceId: hostDevice.deviceId, role: "host" });
      // Takes the whole queue, while a poll takes at most 50: of 120 waiting frames, polls would
      // return 50, 50 and 20.
      for (const frame of this.#waiting.splice(0)) send({ type: "data", ...frame });
    });
    // Before this event the server has no address, and the ticket route could not read a port.
    await once(this.#sockets, "listening");
  }

  async stop(): Promise<void> {
    // Clients go first, since closing the server need not end connections that are already open.
    this.dropSockets();
    this.#sockets?.close();
  }

  async respond(request: Request, path: string): Promise<Response> {
    const token = request.headers.get("authorization")?.replace("Bearer ", "");
    // Without a body the handlers still get an object, and its fields read as undefined.
    const body = (request.body ? await request.json() : {}) as Context["body"];
    const routes = {
      ...this.#publicRoutes,
      ...(token === deviceAccessToken && this.#deviceRoutes),
    };
    const query = new URL(request.url).searchParams;
    return dispatch(routes, `${request.method} ${path}`, { query, token, body });
  }

  /** Returns the id of the pairing. */
  requestPairing(controller: Controller): string {
    const pairingId = randomUUID();
    this.#pairings.set(pairingId, controller);
    return pairingId;
  }

  deliverToHost(frame: InboundFrame): void {
    this.frames.push(frame);
    // With acceptsSockets off, frames are queued even if a socket is still open, so a test can
    // force the host to poll.
    if (this.#host && this.acceptsSockets)
      this.#host.send(JSON.stringify({ type: "data", ...frame }));
    else this.#waiting.push(frame);
  }

  /** As after a change of the network: nothing arrives any more, and nobody is told. */
  silenceSockets(): void {
    // Pausing stops the reading but closes nothing, so #host stays set and deliverToHost goes on
    // choosing the socket over the queue.
    for (const socket of this.#sockets?.clients ?? []) socket.pause();
  }

  dropSockets(): void {
    for (const socket of this.#sockets?.clients ?? []) socket.terminate();
    // The close events come later. Clearing the host here makes a delivery right after the drop
    // wait in the queue.
    this.#host = undefined;
  }

  /**
   * Listeners run inside emit, so a test has seen the frame before the acknowledgement goes out,
   * over the socket or as the HTTP answer.
   */
  #pass(frame: OutboundFrame) {
    this.frames.push(frame);
    this.emit("frame", frame);
    return { type: "ack", packetId: frame.packetId, status: "delivered" };
  }
}
