import { SnapshotStore } from "#bridge/shared/state/snapshot-store.ts";
import { buildSettings } from "#ui/base/build-settings.ts";
import { phrase } from "#ui/base/translations/translator.ts";

export type SpeechJob =
  | { type: "load-recognizer" | "load-synthesizer" }
  | { type: "transcribe"; samples: Float32Array; languages: readonly string[] }
  | { type: "synthesize"; text: string };

export interface SpeechRequest {
  id: number;
  job: SpeechJob;
  /** Ends with a slash. */
  modelHub: string;
}

/** In megabytes. */
export interface Download {
  loaded: number;
  total: number;
}

/** What is fetched before its first use. */
export type SpeechFile = "recognizer" | "synthesizer" | "voice";

export type SpeechAnswer =
  | { download: Download | null }
  | ({ id: number } & ({ result: unknown } | { error: string; missing?: SpeechFile }));

/** The on-device speech models. Their worker starts on first use and stays until a job fails. */
class SpeechRuntime {
  /** The progress of fetching the models for the first time. */
  readonly download = new SnapshotStore<Download | null>(null);
  readonly #modelHub: string;
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown>>();
  #worker: Worker | null = null;
  #lastId = 0;

  constructor(modelHub: string) {
    this.#modelHub = modelHub.replace(/\/*$/, "/");
  }

  /** Takes mono samples at 16 kHz, and tags such as "nl-BE", of which the first known one counts. */
  transcribe(samples: Float32Array, languages: readonly string[]): Promise<string> {
    return this.#run({ type: "transcribe", samples, languages }) as Promise<string>;
  }

  synthesize(text: string): Promise<Blob> {
    return this.#run({ type: "synthesize", text }) as Promise<Blob>;
  }

  /** Loads a model before it is used. */
  async warmUp(model: "recognizer" | "synthesizer"): Promise<void> {
    await this.#run({ type: `load-${model}` });
  }

  #run(job: SpeechJob): Promise<unknown> {
    const request: SpeechRequest = { id: ++this.#lastId, job, modelHub: this.#modelHub };
    const outcome = Promise.withResolvers();
    this.#waiting.set(request.id, outcome);
    this.#worker ??= this.#startWorker();
    this.#worker.postMessage(request, []);
    return outcome.promise;
  }

  /** Also ends what waits for the models. Files that have arrived whole are kept. */
  cancelDownload(): void {
    this.#stop(new Error(String(phrase("chat:composer.voice.downloadSpeechModelCancelled"))));
  }

  #startWorker(): Worker {
    const worker = new Worker(new URL("./speech-worker.ts", import.meta.url), { type: "module" });
    let hasFailed = false;
    worker.addEventListener("message", ({ data }: MessageEvent<SpeechAnswer>) => {
      if ("download" in data) {
        this.download.setState(data.download);
        return;
      }
      const outcome = this.#waiting.get(data.id);
      this.#waiting.delete(data.id);
      if ("error" in data) outcome?.reject(this.#errorOf(data));
      else outcome?.resolve(data.result);
      // Once a model has failed to load or run, the runtime repeats that error for every later job.
      hasFailed ||= "error" in data;
      if (hasFailed && this.#waiting.size === 0) this.#stop();
    });
    worker.addEventListener("error", ({ message }) => this.#stop(new Error(message)));
    return worker;
  }

  #errorOf({ error, missing }: { error: string; missing?: SpeechFile }): Error {
    if (!missing) return new Error(error);
    const values = { host: this.#modelHub, error };
    return new Error(String(phrase(`chat:composer.voice.couldNotLoad.${missing}`, values)));
  }

  #stop(reason?: Error): void {
    this.#worker?.terminate();
    this.#worker = null;
    this.download.setState(null);
    for (const { reject } of this.#waiting.values()) reject(reason);
    this.#waiting.clear();
  }
}

export const speechRuntime = new SpeechRuntime(buildSettings.modelHubUrl);
