import { errorMessage } from "#bridge/shared/errors.ts";
import { SnapshotStore } from "#bridge/shared/state/snapshot-store.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import { watchForSilence } from "./silence.ts";
import { speechRuntime } from "./speech-runtime.ts";
import { transcribeRecording } from "./transcribe.ts";

export type RecorderStatus = "idle" | "recording" | "transcribing";

interface RecorderListener {
  /** Empty when the recording held no words. */
  onTranscription(text: string): void;
  onError(message: string): void;
}

const microphoneConstraints = {
  autoGainControl: true,
  channelCount: 1,
  echoCancellation: true,
  noiseSuppression: true,
  sampleRate: 48_000,
};

/** Records from the microphone and turns the recording into text, on this machine. */
export class VoiceRecorder {
  readonly status = new SnapshotStore<RecorderStatus>("idle");
  readonly #listener: RecorderListener;
  /** Stops the running recording and releases the microphone. */
  #endRecording: (() => Promise<Blob>) | null = null;
  /** Every start and cancel makes what was under way obsolete. */
  #attempt = 0;

  constructor(listener: RecorderListener) {
    this.#listener = listener;
  }

  async start({ autoStopOnSilence = false } = {}): Promise<void> {
    if (this.#endRecording) return;
    const attempt = ++this.#attempt;
    let microphone: MediaStream;
    try {
      microphone = await navigator.mediaDevices.getUserMedia({ audio: microphoneConstraints });
    } catch (error) {
      const isDenied = error instanceof DOMException && error.name === "NotAllowedError";
      if (attempt === this.#attempt)
        this.#fail(
          isDenied
            ? String(phrase("chat:composer.voice.microphoneAccessDenied"))
            : String(phrase("chat:composer.voice.unableAccessMicrophone")),
        );
      return;
    }
    if (attempt !== this.#attempt) {
      release(microphone);
      return;
    }
    try {
      this.#record(microphone, autoStopOnSilence);
      // Not before: the first time it fetches hundreds of megabytes.
      speechRuntime.warmUp("recognizer").catch((error: unknown) => {
        // Else the user would go on dictating, and lose it all at the end.
        if (attempt === this.#attempt && this.#endRecording) this.#fail(errorMessage(error));
      });
    } catch {
      release(microphone);
      this.#fail(String(phrase("chat:composer.voice.audioRecordingNotSupported")));
    }
  }

  /** Ends the recording and transcribes it. */
  async stop(): Promise<void> {
    const recording = this.#endRecording?.();
    if (!recording) return;
    const attempt = this.#attempt;
    this.status.setState("transcribing");
    try {
      const text = await transcribeRecording(await recording);
      if (attempt !== this.#attempt) return;
      this.status.setState("idle");
      this.#listener.onTranscription(text);
    } catch (error) {
      if (attempt === this.#attempt)
        this.#fail(
          errorMessage(error) || String(phrase("chat:composer.voice.speechRecognitionFailed")),
        );
    }
  }

  /** Drops the recording, a transcription under way, and a microphone that is granted later. */
  cancel(): void {
    this.#attempt++;
    void this.#endRecording?.();
    this.status.setState("idle");
  }

  #record(microphone: MediaStream, autoStopOnSilence: boolean): void {
    const recorder = new MediaRecorder(microphone);
    const chunks: Blob[] = [];
    const stopped = Promise.withResolvers<Blob>();
    recorder.addEventListener("dataavailable", ({ data }) => chunks.push(data));
    recorder.addEventListener("error", () =>
      this.#fail(String(phrase("chat:composer.voice.recordingFailed"))),
    );
    recorder.addEventListener("stop", () => {
      stopped.resolve(new Blob(chunks, { type: recorder.mimeType || "audio/webm" }));
      // The recorder also stops by itself, when the microphone is unplugged.
      if (this.#endRecording === end) void this.stop();
    });
    recorder.start();
    const stopWatching = autoStopOnSilence && watchForSilence(microphone, () => void this.stop());

    const end = () => {
      this.#endRecording = null;
      if (stopWatching) stopWatching();
      recorder.stop();
      release(microphone);
      return stopped.promise;
    };
    this.#endRecording = end;
    this.status.setState("recording");
  }

  #fail(message: string): void {
    this.cancel();
    this.#listener.onError(message);
  }
}

function release(microphone: MediaStream): void {
  for (const track of microphone.getTracks()) track.stop();
}
