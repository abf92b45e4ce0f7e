import type { WebSocket } from "ws";
import type { SurfaceMessage, ViewNotice } from "#bridge/shared/embedded-view.ts";
import { createLogger } from "#host/base/logging.ts";
import type { ProtocolSession } from "../browser/protocol-client.ts";
import { Screencast } from "./screencast.ts";

const logger = createLogger("desktop");

const restAfterMs = 10_000;

type ChooseOption = (index: number) => Promise<unknown>;

/** Joins a view's page to the surface that shows it: pictures go one way, input the other. */
export class SurfaceLink {
  readonly #page: ProtocolSession;
  readonly #cast: Screencast;
  readonly #onPress: () => void;
  #socket: WebSocket | null = null;
  #isVisible = true;
  #isWindowVisible = false;
  /**
   * Until a surface shows the page: an agent that works alone closes its own in the end. Some pages send what they hold
   * as soon as nobody sees them any more, such as a test.
   */
  #isOperated = true;
  #wasShown = false;
  #rest: NodeJS.Timeout | undefined;
  #title = "";
  #chooseOption: ChooseOption | null = null;
  // A surface gets one picture at a time, so a slow one skips pictures and never lags behind.
  #isDrawing = false;
  #nextPicture: Buffer | null = null;

  constructor(page: ProtocolSession, onPress: () => void) {
    this.#page = page;
    this.#onPress = onPress;
    this.#cast = new Screencast(page, (picture) => {
      this.#nextPicture = picture;
      this.#sendPicture();
    });
  }

  start(): Promise<void> {
    return this.#updateCast();
  }

  /** A new surface takes the place of the old one. */
  connect(socket: WebSocket): void {
    this.end();
    this.#socket = socket;
    this.#wasShown = true;
    this.#restLater();
    this.#isDrawing = false;
    socket.on("error", (error) => logger.warn("A view's connection failed:", error));
    socket.on("message", (data: Buffer) => {
      if (this.#socket !== socket) return;
      const message = JSON.parse(data.toString()) as SurfaceMessage;
      if ("input" in message && /^mousePressed|eyDown$/.test(message.input.type)) this.#onPress();
      this.receive(message).catch((error: unknown) => logger.debug("A view lost input:", error));
    });
    socket.on("close", () => {
      if (this.#socket === socket) this.end();
    });
    this.setTitle(this.#title);
  }

  end(): void {
    this.#socket?.close();
    this.#socket = null;
    this.#nextPicture = null;
    this.#isWindowVisible = false;
    void this.#updateCast();
  }

  /** For a view that closes. */
  dispose(): void {
    clearTimeout(this.#rest);
    this.end();
  }

  /** Input that comes from no surface. */
  async operate(message: SurfaceMessage): Promise<unknown> {
    await this.stayAwake();
    return this.receive(message);
  }

  /** A page that nobody watches would take seconds for each input, and load nothing as it is scrolled. */
  async stayAwake(): Promise<void> {
    this.#isOperated = true;
    this.#restLater();
    await this.#updateCast();
  }

  #restLater(): void {
    clearTimeout(this.#rest);
    if (!this.#wasShown) return;
    this.#rest = setTimeout(() => {
      this.#isOperated = false;
      void this.#updateCast();
    }, restAfterMs);
  }

  setSize(width: number, height: number): void {
    void this.#cast.update({ width, height });
  }

  setVisible(isVisible: boolean): void {
    this.#isVisible = isVisible;
    void this.#updateCast();
  }

  /** A page of another site runs in a new process, which starts with the size of its window. */
  redraw(): void {
    void this.#cast.update({}, { force: true });
  }

  setTitle(title: string): void {
    this.#title = title;
    this.#notify({ type: "title", title });
  }

  pass(notice: ViewNotice, chooseOption: ChooseOption): void {
    if (notice.type === "dropdown") this.#chooseOption = chooseOption;
    this.#notify(notice);
  }

  #notify(notice: ViewNotice): void {
    this.#socket?.send(JSON.stringify(notice));
  }

  #updateCast(change: { pixelRatio?: number } = {}): Promise<void> {
    const isWatched = this.#isVisible && this.#isWindowVisible;
    return this.#cast.update({ ...change, isWatched, isAwake: isWatched || this.#isOperated });
  }

  #sendPicture(): void {
    if (!this.#socket || !this.#nextPicture || this.#isDrawing) return;
    this.#socket.send(this.#nextPicture);
    this.#nextPicture = null;
    this.#isDrawing = true;
  }

  async receive(message: SurfaceMessage): Promise<unknown> {
    const page = this.#page;
    switch (message.type) {
      case "display":
        this.#isWindowVisible = message.isVisible;
        return this.#updateCast({ pixelRatio: message.pixelRatio });
      case "resize":
        return this.setSize(message.width, message.height);
      case "frame-shown":
        this.#isDrawing = false;
        return this.#sendPicture();
      case "mouse": {
        const { input } = message;
        const { pixelRatio } = this.#cast;
        const place = { x: input.x * pixelRatio, y: input.y * pixelRatio };
        return page.send("Input.dispatchMouseEvent", { ...input, ...place });
      }
      case "key":
        return page.send("Input.dispatchKeyEvent", message.input);
      case "text":
        return page.send("Input.insertText", { text: message.text });
      case "composition": {
        const { text } = message;
        const caret = { selectionStart: text.length, selectionEnd: text.length };
        return page.send("Input.imeSetComposition", { text, ...caret });
      }
      case "option-chosen":
        return this.#chooseOption?.(message.index);
      default:
        throw new Error("Unknown message of a surface.");
    }
  }
}
