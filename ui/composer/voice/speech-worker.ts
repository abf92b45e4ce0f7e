// Runs the speech models beside the page, so that typing goes on while they work.
import { env, ModelRegistry, pipeline, type ProgressInfo } from "@huggingface/transformers";
import mjs from "onnxruntime-web/ort-wasm-simd-threaded.asyncify.mjs?url";
import wasm from "onnxruntime-web/ort-wasm-simd-threaded.asyncify.wasm?url";
import { errorMessage } from "#bridge/shared/errors.ts";
import type {
  Download,
  SpeechAnswer,
  SpeechFile,
  SpeechJob,
  SpeechRequest,
} from "./speech-runtime.ts";

const recognitionModel = "onnx-community/whisper-base";
const synthesisModel = "onnx-community/Supertonic-TTS-ONNX";
const voicePath = `${synthesisModel}/resolve/main/voices/F1.bin`;

env.allowLocalModels = false;
env.useBrowserCache = true;
env.useWasmCache = true;
// The runtime's own code is bundled; only model data comes from the network.
if (env.backends.onnx.wasm) env.backends.onnx.wasm.wasmPaths = { wasm, mjs };

class LoadFailure extends Error {
  readonly missing: SpeechFile;

  constructor(missing: SpeechFile, cause: unknown) {
    super(errorMessage(cause), { cause });
    this.missing = missing;
  }
}

/** Loads on first use and keeps the result; after a failure the next use tries again. */
function loadOnce<Model>(what: SpeechFile, path: string, load: () => Promise<Model>) {
  let loading: Promise<Model> | null = null;
  return (): Promise<Model> =>
    (loading ??= load().catch(async (cause: unknown) => {
      // The runtime caches whatever arrives, even the page of a proxy that blocks the download.
      // After a network failure, which is a TypeError, the complete files are worth keeping.
      if (!(cause instanceof TypeError)) await deleteCachedFiles(path);
      loading = null;
      throw new LoadFailure(what, cause);
    }));
}

async function deleteCachedFiles(path: string): Promise<void> {
  const cache = await caches.open(env.cacheKey);
  for (const request of await cache.keys())
    if (request.url.includes(path)) await cache.delete(request);
}

const loadSpeechRecognizer = loadOnce("recognizer", recognitionModel, () =>
  loadModel("automatic-speech-recognition", recognitionModel),
);

const loadSpeechSynthesizer = loadOnce("synthesizer", synthesisModel, () =>
  loadModel("text-to-speech", synthesisModel),
);

type SpeechTask = "automatic-speech-recognition" | "text-to-speech";

async function loadModel<Task extends SpeechTask>(task: Task, model: string) {
  const options = { dtype: "fp32" } as const;
  // Reading the cache reports its progress too, but nobody waits for that.
  if (await ModelRegistry.is_pipeline_cached(task, model, options))
    return pipeline(task, model, options);
  try {
    return await pipeline(task, model, {
      ...options,
      progress_callback(info: ProgressInfo) {
        if (info.status === "progress_total") reportDownload(model, info);
      },
    });
  } finally {
    reportDownload(model, null);
  }
}

const downloads = new Map<string, Download>();
let reported = "";

/** Tells the page about each further megabyte of all models together. */
function reportDownload(model: string, progress: Download | null): void {
  if (progress) downloads.set(model, progress);
  else downloads.delete(model);
  const megabytes = (measure: keyof Download) =>
    Math.round([...downloads.values()].reduce((sum, one) => sum + one[measure], 0) / 1e6);
  const download =
    downloads.size > 0 ? { loaded: megabytes("loaded"), total: megabytes("total") } : null;
  if (JSON.stringify(download) === reported) return;
  reported = JSON.stringify(download);
  answer({ download });
}

/** The runtime does not cache the voice; our copy of it serves when the hub cannot be reached. */
const loadVoice = loadOnce("voice", voicePath, async () => {
  const url = env.remoteHost + voicePath;
  const cache = await caches.open(env.cacheKey);
  const failure = await cache.add(url).catch((error: unknown) => error);
  const copy = await cache.match(url);
  if (!copy) throw failure;
  return new Float32Array(await copy.arrayBuffer());
});

interface RecognizerLanguages {
  /** By tokens such as "<|nl|>". */
  lang_to_id: Record<string, number>;
}

async function run(job: SpeechJob): Promise<string | Blob | null> {
  if (job.type === "transcribe") {
    const recognize = await loadSpeechRecognizer();
    const known = recognize.model.generation_config as unknown as RecognizerLanguages;
    // The runtime detects none: without this it would write down English words for any speech.
    const language = job.languages
      .map((tag) => tag.toLowerCase().split("-", 1)[0]!)
      .find((code) => `<|${code}|>` in known.lang_to_id);
    // The model takes 30 seconds at a time, and would drop the rest of a longer dictation.
    const options = { task: "transcribe", language, chunk_length_s: 30 };
    return (await recognize(job.samples, options)).text;
  }
  if (job.type === "synthesize") {
    const [synthesize, voice] = await Promise.all([loadSpeechSynthesizer(), loadVoice()]);
    const options = { speaker_embeddings: voice, num_inference_steps: 5, speed: 1.04 };
    return (await synthesize(job.text, options)).toBlob();
  }
  await (job.type === "load-recognizer" ? loadSpeechRecognizer() : loadSpeechSynthesizer());
  return null;
}

const answer = (message: SpeechAnswer) => postMessage(message);

addEventListener("message", ({ data: { id, job, modelHub } }: MessageEvent<SpeechRequest>) => {
  env.remoteHost = modelHub;
  run(job).then(
    (result) => answer({ id, result }),
    (error: unknown) =>
      answer({
        id,
        error: errorMessage(error),
        missing: error instanceof LoadFailure ? error.missing : undefined,
      }),
  );
});
