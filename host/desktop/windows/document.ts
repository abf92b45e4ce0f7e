import type { WebSocket } from "ws";
import { pageOrigin } from "../server/access.ts";

/** What a window's main frame shows until it loads something else. */
export class PageDocument {
  url: string;
  readonly #onReady: () => void;
  #socket: WebSocket | null = null;
  #hasLoaded = false;
  #hasEnded = false;

  /** `onReady` runs once the document has loaded and receives the host. */
  constructor(url: string, onReady: () => void) {
    this.url = url;
    this.#onReady = onReady;
  }

  /** Any other document has nothing to ask of the host. */
  get isProductPage(): boolean {
    return this.url.startsWith(`${pageOrigin}/`);
  }

  send(packet: Uint8Array): void {
    // A page without a socket has asked for nothing yet: it fetches what it needs when it starts.
    this.#socket?.send(packet);
  }

  connect(socket: WebSocket, onPacket: (packet: Uint8Array) => void): void {
    if (this.#hasEnded) {
      socket.close();
      return;
    }
    this.#socket = socket;
    socket.on("message", onPacket);
    if (this.#hasLoaded) this.#onReady();
  }

  finishLoading(): void {
    this.#hasLoaded = true;
    if (this.#socket) this.#onReady();
  }

  end(): void {
    this.#hasEnded = true;
    this.#socket?.close();
    this.#socket = null;
  }
}
