/*
 * Serves a tiny speech recognizer and a tiny synthesizer in the file layout of a model hub. All
 * files are built in memory when the service is constructed, and a request is just a lookup by
 * path. Both models share the helpers that write tokenizer files and encode ONNX graphs. The
 * recognizer's behaviour lies in constant score tables, whose rows and columns are token ids, so
 * the token order and the tables must stay in step.
 */
import onnxProto from "onnx-proto";
import type { LocalService } from "./server.ts";

const { ModelProto, TensorProto } = onnxProto.onnx;

/** What the recognizer makes of any sound; of silence it makes its marker for no speech. */
export const recognizedWords = "Add a footer";

/**
 * The model hub. The real weights cannot be had in a test, so it serves graphs of a few nodes under
 * the real names: the real runtime loads and runs them.
 */
export class SpeechModelService implements LocalService {
  readonly path = "/hub";
  /**
   * Keyed by the path below "/hub", so a file name with a folder, such as
   * "onnx/encoder_model.onnx", needs no special case.
   */
  readonly #files = new Map<string, object>(
    Object.entries({
      "whisper-base": recognizerFiles(),
      "Supertonic-TTS-ONNX": synthesizerFiles(),
    }).flatMap(([model, files]) =>
      Object.entries(files).map(
        ([name, content]) => [`/onnx-community/${model}/resolve/main/${name}`, content] as const,
      ),
    ),
  );

  respond(_request: Request, path: string): Response {
    const content = this.#files.get(path);
    // The 404 carries the header as well, so that a page from another origin can read the status
    // and not just a failed fetch.
    const headers = { "access-control-allow-origin": "*" };
    if (!content) return new Response("Entry not found", { status: 404, headers });
    // Graphs and the voice are bytes and go out as they are; the other files are plain objects and
    // become JSON.
    const body = content instanceof Uint8Array ? Buffer.from(content) : JSON.stringify(content);
    return new Response(body, { headers });
  }

  env(url: string): Record<string, string> {
    return { VITE_MORVINT_MODEL_HUB_URL: url };
  }
}

/**
 * The ids are positions in `tokens`: 0 is the blank marker, 1 to 3 are "Add", "a" and "footer", 4
 * is "(music)", 5 ends the text, and 6 to 9 are the start, the language, the task and
 * "notimestamps".
 */
function recognizerFiles(): Record<string, object> {
  const special = ["endoftext", "startoftranscript", "nl", "transcribe", "notimestamps"];
  const words = ["[BLANK_AUDIO]", ...recognizedWords.split(" "), "(music)"];
  // Special tokens come last: what follows "notimestamps" counts as a time.
  const tokens = [...words, ...special.map((name) => `<|${name}|>`)];
  const id = (name: string) => tokens.indexOf(`<|${name}|>`);
  const [blank, firstWord, end, promptEnd] = [0, 1, id("endoftext"), id("notimestamps")];
  // A square table, row by row: the row is the current token and the column the one that may
  // follow. With ten tokens it holds 100 floats.
  const table = (score: (token: number, next: number) => number) => ({
    dims: [tokens.length, tokens.length],
    floatData: tokens.flatMap((_, token) => tokens.map((__, next) => score(token, next))),
  });
  // Sound runs 9, 1, 2, 3, 4, 5, where the step from 9 to 1 comes from `whenLoud`. Silence runs 9,
  // 0, 5.
  const successorOf = (token: number) =>
    token === promptEnd ? blank : token === blank || token > end ? end : token + 1;

  // Gather picks one table row for each input token, which gives the logits their last dimension.
  // After token 9 the blank scores 1 and "Add" scores 100 times the loudness, so "Add" wins above
  // 0.01. Silence makes that product negative, and a prompt without the "nl" token makes it 0; in
  // both cases the blank wins.
  return {
    "config.json": {
      model_type: "whisper",
      is_encoder_decoder: true,
      d_model: 1,
      decoder_layers: 0,
      decoder_attention_heads: 1,
      encoder_layers: 0,
      encoder_attention_heads: 1,
      max_source_positions: 1500,
    },
    "generation_config.json": {
      decoder_start_token_id: id("startoftranscript"),
      eos_token_id: end,
      no_timestamps_token_id: promptEnd,
      is_multilingual: true,
      lang_to_id: { "<|nl|>": id("nl") },
      task_to_id: { transcribe: id("transcribe") },
      max_length: 20,
    },
    "preprocessor_config.json": {
      feature_extractor_type: "WhisperFeatureExtractor",
      processor_class: "WhisperProcessor",
      chunk_length: 30,
      feature_size: 80,
      hop_length: 160,
      n_fft: 400,
      n_samples: 480_000,
      nb_max_frames: 3000,
      sampling_rate: 16_000,
    },
    ...tokenizerFiles("WhisperTokenizer", tokens),
    // The loudest feature: below zero for silence.
    "onnx/encoder_model.onnx": graph({
      inputs: { input_features: "FLOAT" },
      nodes: [["last_hidden_state", "ReduceMax", "input_features"]],
    }),
    "onnx/decoder_model_merged.onnx": graph({
      inputs: { input_ids: "INT64", encoder_hidden_states: "FLOAT" },
      constants: {
        always: table((token, next) => Number(next === successorOf(token))),
        whenLoud: table((token, next) => (token === promptEnd && next === firstWord ? 100 : 0)),
        // Without a language that it knows it makes nothing of a sound.
        isLanguage: table((token) => Number(token === id("nl"))),
      },
      nodes: [
        ["scores", "Gather", "always", "input_ids"],
        ["weights", "Gather", "whenLoud", "input_ids"],
        ["languages", "Gather", "isLanguage", "input_ids"],
        ["hasLanguage", "ReduceMax", "languages"],
        ["loudness", "Mul", "encoder_hidden_states", "hasLanguage"],
        ["bonus", "Mul", "weights", "loudness"],
        ["logits", "Add", "scores", "bonus"],
      ],
      outputs: ["logits"],
    }),
  };
}

/** Any text becomes half a second of noise. */
function synthesizerFiles(): Record<string, object> {
  // 8000 samples at 16,000 a second are the 0.5 that `seconds` reports, and one latent of 8000
  // values flattens into the whole waveform. Change these together. The text encoder reads the
  // style alone, so the length does not depend on the text, and Tanh keeps the samples between -1
  // and 1.
  const samples = 8000;
  return {
    "config.json": {
      model_type: "supertonic",
      sampling_rate: 16_000,
      base_chunk_size: samples,
      chunk_compress_factor: 1,
      latent_dim: samples,
      style_dim: 1,
    },
    ...tokenizerFiles("PreTrainedTokenizer", ["<|endoftext|>"]),
    "voices/F1.bin": new Uint8Array(Float32Array.of(1).buffer),
    "onnx/text_encoder.onnx": graph({
      inputs: { style: "FLOAT" },
      constants: { seconds: { dims: [1], floatData: [0.5] } },
      nodes: [
        ["last_hidden_state", "Identity", "style"],
        ["durations", "Identity", "seconds"],
      ],
    }),
    "onnx/latent_denoiser.onnx": graph({
      inputs: { noisy_latents: "FLOAT" },
      nodes: [["denoised_latents", "Tanh", "noisy_latents"]],
    }),
    "onnx/voice_decoder.onnx": graph({
      inputs: { latents: "FLOAT" },
      nodes: [["waveform", "Flatten", "latents"]],
    }),
  };
}

/**
 * A token's id is its place in `tokens`, in the vocabulary and among the added tokens alike, so
 * the tokens must be distinct. Those that begin with "<|" are marked special, which lets a decoder
 * leave them out; the others are whole words without the "##" prefix and are joined with spaces.
 */
function tokenizerFiles(tokenizerClass: string, tokens: string[]) {
  const end = "<|endoftext|>";
  return {
    "tokenizer_config.json": { tokenizer_class: tokenizerClass, pad_token: end, unk_token: end },
    "tokenizer.json": {
      added_tokens: tokens.flatMap((content, id) =>
        content.startsWith("<|") ? { id, content, special: true } : [],
      ),
      normalizer: null,
      pre_tokenizer: { type: "Whitespace" },
      post_processor: null,
      decoder: { type: "WordPiece", prefix: "##" },
      model: {
        type: "WordPiece",
        unk_token: end,
        continuing_subword_prefix: "##",
        vocab: Object.fromEntries(tokens.map((token, id) => [token, id])),
      },
    },
  };
}

/**
 * The part of an ONNX graph that the models here need. A node has one output, and it must come
 * after the nodes whose outputs it reads.
 */
interface Graph {
  inputs: Record<string, "FLOAT" | "INT64">;
  constants?: Record<string, { dims: number[]; floatData: number[] }>;
  nodes: [output: string, operation: string, ...inputs: string[]][];
  /** By default, that of every node. */
  outputs?: string[];
}

/**
 * Encodes a graph as the bytes of an .onnx file. Nodes, inputs and constants are tied together by
 * name alone, so a misspelt name surfaces when the runtime loads the model. Constants and outputs
 * are always floats; an INT64 can be an input only.
 */
function graph({ inputs, constants = {}, nodes, outputs }: Graph): Uint8Array {
  const { DataType } = TensorProto;
  // No shape is declared, so the runtime takes it from the tensors that it is given.
  const value = (name: string, type: "FLOAT" | "INT64") => ({
    name,
    type: { tensorType: { elemType: DataType[type] } },
  });
  return ModelProto.encode({
    irVersion: 8,
    opsetImport: [{ version: 13 }],
    graph: {
      name: "stand-in",
      input: Object.entries(inputs).map(([name, type]) => value(name, type)),
      initializer: Object.entries(constants).map(([name, tensor]) => ({
        name,
        dataType: DataType.FLOAT,
        ...tensor,
      })),
      node: nodes.map(([output, opType, ...input]) => ({ opType, input, output: [output] })),
      output: (outputs ?? nodes.map(([name]) => name)).map((name) => value(name, "FLOAT")),
    },
  }).finish();
}
