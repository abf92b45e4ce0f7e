import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { SnapshotStore } from "#bridge/shared/state/snapshot-store.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import { speechRuntime } from "./speech-runtime.ts";
import { spokenTextOfMessage } from "./spoken-message.ts";
import { VoiceRecorder } from "./voice-recorder.ts";

export type VoiceCallStatus = "idle" | "listening" | "transcribing" | "thinking" | "speaking";

export interface VoiceCallState {
  status: VoiceCallStatus;
  lastTranscript: string;
}

interface VoiceCallListener {
  /** Sends what the user said as the chat's next prompt. */
  onTurn(text: string): Promise<void>;
  onError(message: string): void;
}

type Answer = Pick<ChatMessage, "id" | "content">;

const noCall: VoiceCallState = { status: "idle", lastTranscript: "" };
const maxSpokenLength = 2000;

/** A spoken conversation: listens, sends what was said, reads the answer aloud, listens again. */
export class VoiceCall {
  readonly state = new SnapshotStore(noCall);
  #listener: VoiceCallListener | null = null;
  readonly #recorder = new VoiceRecorder({
    onTranscription: (text) => this.#send(text),
    onError: (message) => this.#fail(message),
  });
  #handledAnswerId: number | undefined;
  /** Ends the answer that is being synthesized or played. */
  #playback: AbortController | null = null;

  constructor() {
    this.#recorder.status.subscribe(() => {
      const status = this.#recorder.status.getSnapshot();
      if (status === "transcribing") this.#enter("transcribing");
      // A failure shows when the first answer is to be spoken.
      if (status === "recording") speechRuntime.warmUp("synthesizer").catch(() => {});
    });
  }

  /** The returned function ends the call. */
  connect(listener: VoiceCallListener): () => void {
    this.#listener = listener;
    return () => this.end();
  }

  /** `lastAnswerId` is from before the call, so it is never spoken. */
  start(lastAnswerId: number | undefined): void {
    if (this.#status !== "idle") return;
    this.#handledAnswerId = lastAnswerId;
    this.#listen();
  }

  /** Takes the chat's last answer whenever no turn is running. */
  receive({ id, content }: Answer): void {
    if (this.#status !== "thinking" || id === this.#handledAnswerId) return;
    this.#handledAnswerId = id;
    const text = spokenTextOfMessage(content, maxSpokenLength);
    if (text) void this.#speak(text);
    else this.#listen();
  }

  interrupt(): void {
    if (this.#status !== "speaking") return;
    this.#stopAudio();
    this.#listen();
  }

  /** A turn that was already sent goes on, and its answer is not spoken. */
  end(): void {
    if (this.#status === "idle") return;
    this.state.setState(noCall);
    this.#recorder.cancel();
    this.#stopAudio();
  }

  get #status(): VoiceCallStatus {
    return this.state.getSnapshot().status;
  }

  #enter(status: VoiceCallStatus): void {
    this.state.setState({ ...this.state.getSnapshot(), status });
  }

  #listen(): void {
    this.#enter("listening");
    void this.#recorder.start({ autoStopOnSilence: true });
  }

  #send(text: string): void {
    if (text === "") {
      this.#listen();
      return;
    }
    this.state.setState({ status: "thinking", lastTranscript: text });
    this.#listener
      ?.onTurn(text)
      .catch((error: unknown) =>
        this.#fail(
          errorMessage(error) || String(phrase("chat:composer.voice.unableSendVoiceMessage")),
        ),
      );
  }

  async #speak(text: string): Promise<void> {
    this.#playback = new AbortController();
    const { signal } = this.#playback;
    this.#enter("speaking");
    try {
      await play(await speechRuntime.synthesize(text), signal);
      if (!signal.aborted) this.#listen();
    } catch (error) {
      if (!signal.aborted)
        this.#fail(
          errorMessage(error) || String(phrase("chat:composer.voice.unableGenerateNeuralVoice")),
        );
    }
  }

  #stopAudio(): void {
    this.#playback?.abort();
    globalThis.speechSynthesis?.cancel();
    ipcClient.system.stopSpeaking().catch(() => {});
  }

  #fail(message: string): void {
    this.end();
    this.#listener?.onError(message);
  }
}

/** Resolves when the sound has ended or the signal has stopped it. */
async function play(sound: Blob, signal: AbortSignal): Promise<void> {
  if (signal.aborted) return;
  const url = URL.createObjectURL(sound);
  const player = new Audio(url);
  const { promise, resolve, reject } = Promise.withResolvers<unknown>();
  player.addEventListener("ended", resolve);
  player.addEventListener("error", () =>
    reject(new Error(String(phrase("chat:composer.voice.neuralVoicePlaybackFailed")))),
  );
  signal.addEventListener("abort", resolve);
  player.play().catch(reject);
  try {
    await promise;
  } finally {
    player.pause();
    URL.revokeObjectURL(url);
  }
}
