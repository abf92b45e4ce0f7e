import type {
  MessageOfType,
  PageMessage,
  RecorderCommand,
} from "#bridge/shared/preview-page/messages.ts";
import type { RecordingAuthSetup, Viewport } from "#bridge/shared/recorder/records.ts";
import { phrase } from "#ui/base/translations/translator.ts";

const signInTimeoutMs = 30_000;
const readyTimeoutMs = 5_000;
const flushTimeoutMs = 1_000;

/** The preview of the selected app, as far as a recording needs it. */
export interface RecordedPreview {
  /** Does nothing while the frame or its origin is unknown. */
  post(command: RecorderCommand & { token: string }): void;
  /** Creates the frame anew; with `atHome`, on the app's first page. */
  reload(options?: { atHome: boolean }): void;
  /** Undefined while there is no frame. */
  size(): Viewport | undefined;
}

type SignInReport = Partial<MessageOfType<PageMessage, "velkrin-studio-auth-ready">>;

/** Talks to the recorder and the sign-in script in the page during one session. */
export class PageLink {
  readonly #preview: RecordedPreview;
  readonly #token: string;
  /** Ends every wait. */
  readonly #signal: AbortSignal;
  readonly #waiters = new Set<(message: PageMessage) => void>();
  #login: RecorderCommand | undefined;
  #isArmed = false;

  constructor(preview: RecordedPreview, token: string, signal: AbortSignal) {
    this.#preview = preview;
    this.#token = token;
    this.#signal = signal;
  }

  /** Every new document starts without a sign-in request and disarmed. */
  receive(message: PageMessage): void {
    const { type } = message;
    if (type === "velkrin-studio-auth-bootstrap-ready" && this.#login) this.#post(this.#login);
    if (type === "velkrin-studio-recorder-initialized" && this.#isArmed) this.arm();
    for (const waiter of this.#waiters) waiter(message);
  }

  arm(): void {
    this.#isArmed = true;
    this.#post({ type: "activate-velkrin-studio-recorder" });
  }

  disarm(): void {
    this.#isArmed = false;
    this.#post({ type: "deactivate-velkrin-studio-recorder" });
  }

  /** Loads the app again, now without stored data, and waits for its recorder. */
  async reload(options: { atHome: boolean }): Promise<void> {
    this.#preview.reload(options);
    await this.#waitFor("velkrin-studio-recorder-initialized", readyTimeoutMs);
  }

  async signIn(auth: RecordingAuthSetup): Promise<SignInReport> {
    const nonce = crypto.randomUUID();
    this.#login = { type: "velkrin-studio-auth-login", auth, nonce };
    this.#preview.reload();
    const report = await this.#waitFor(
      "velkrin-studio-auth-ready",
      signInTimeoutMs,
      (message) => message.nonce === nonce,
    );
    this.#login = undefined;
    return report ?? { ok: false, error: String(phrase("home:tests.recording.signInTimedOut")) };
  }

  /** Resolves once every step that the page has recorded has arrived. */
  async flush(): Promise<void> {
    const requestId = crypto.randomUUID();
    this.#post({ type: "flush-velkrin-studio-recorder", requestId });
    await this.#waitFor(
      "velkrin-studio-recorder-flushed",
      flushTimeoutMs,
      (message) => message.requestId === requestId,
    );
  }

  #post(command: RecorderCommand): void {
    this.#preview.post({ ...command, token: this.#token });
  }

  #waitFor<Type extends PageMessage["type"]>(
    type: Type,
    timeoutMs: number,
    matches: (message: MessageOfType<PageMessage, Type>) => boolean = () => true,
  ): Promise<MessageOfType<PageMessage, Type> | undefined> {
    return new Promise((resolve) => {
      const finish = (message?: MessageOfType<PageMessage, Type>) => {
        clearTimeout(timer);
        this.#waiters.delete(waiter);
        resolve(message);
      };
      const waiter = (message: PageMessage) => {
        const typed = message as MessageOfType<PageMessage, Type>;
        if (message.type === type && matches(typed)) finish(typed);
      };
      const timer = setTimeout(() => finish(), timeoutMs);
      this.#waiters.add(waiter);
      this.#signal.addEventListener("abort", () => finish());
    });
  }
}
