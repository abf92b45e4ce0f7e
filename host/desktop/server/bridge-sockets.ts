import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { type WebSocket, WebSocketServer } from "ws";
import { createLogger } from "#host/base/logging.ts";
import { pageOrigin } from "./access.ts";

const logger = createLogger("bridge");

type Use = (socket: WebSocket) => void;

interface Meeting {
  use?: Use;
  accept?: (use: Use) => void;
  timer: NodeJS.Timeout;
}

const meetingTimeout = 3_000;
// A document of up to 1 GiB can be opened, and comes back whole to be saved. A longer message would end the
// connection, and the page would lose what the user has just typed.
const maxPayload = 1.25 * 1024 ** 3;

/**
 * A connection opens only after the main frame of a window has named it. Frames and other programs
 * can ask for one, but have no way to name it.
 */
export class BridgeSockets {
  readonly #server = new WebSocketServer({ noServer: true, maxPayload });
  readonly #meetings = new Map<string, Meeting>();

  /** The main frame of a window named its connection. */
  claim(nonce: string, use: Use): void {
    this.#meet(nonce, { use });
  }

  connect(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const nonce = new URL(request.url ?? "/", pageOrigin).searchParams.get("nonce") ?? "";
    const accept = (use: Use) =>
      this.#server.handleUpgrade(request, socket, head, (opened) => {
        // The page notices that its connection has ended, and loads again.
        opened.on("error", (error) => logger.warn("A connection failed:", error));
        use(opened);
      });
    this.#meet(nonce, { accept }, () => socket.destroy());
  }

  #meet(nonce: string, half: Pick<Meeting, "use" | "accept">, onTimeout?: () => void): void {
    const { timer, ...other } = this.#meetings.get(nonce) ?? {};
    clearTimeout(timer);
    const { use, accept } = { ...other, ...half };
    if (use && accept) {
      this.#meetings.delete(nonce);
      accept(use);
      return;
    }
    const expire = () => {
      this.#meetings.delete(nonce);
      onTimeout?.();
    };
    this.#meetings.set(nonce, { ...half, timer: setTimeout(expire, meetingTimeout).unref() });
  }
}
