/*
 * Sends a streaming call to one of several models and goes on to the next when it fails. doStream
 * tries models until one accepts the call; the stream it returns runs through #forward, which can
 * change models once more as long as no output has begun. Both share #currentIndex, which also
 * decides where the next call starts, and the attempt number, which is handed from one to the
 * other. Once the reset interval is over, a new call goes back to the first model.
 */
import { ReadableStream as NodeReadableStream } from "node:stream/web";
import type {
  LanguageModelV4,
  LanguageModelV4CallOptions,
  LanguageModelV4StreamPart,
  LanguageModelV4StreamResult,
} from "@ai-sdk/provider";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { fieldOf } from "./error-fields.ts";
import { isRetryableModelError } from "./retryable-error.ts";

const logger = createLogger("fallback_model");

const MODEL_RESET_INTERVAL_MS = 180_000;

/** After any other part, a second model's answer would continue half an answer of the first. */
const partsBeforeOutput = new Set<LanguageModelV4StreamPart["type"]>([
  "stream-start",
  "response-metadata",
  "raw",
  "ping",
  "reasoning-start",
  "reasoning-delta",
  "reasoning-end",
  "text-start",
]);

/** A streaming model that moves on to the next of its models when one fails. */
export class FallbackLanguageModel implements LanguageModelV4 {
  readonly specificationVersion = "v4";
  readonly #models: readonly LanguageModelV4[];
  readonly #maxAttempts: number;
  /** Survives between calls, so that later steps of a turn start with the model that worked. */
  #currentIndex = 0;
  /**
   * Set when the model is built and at each return to the first one; a switch to another model
   * leaves it alone.
   */
  #lastReset = Date.now();
  /**
   * True while a call looks for a model that accepts it, so that a second call starting meanwhile
   * does not move the index back under it.
   */
  #isRetrying = false;

  constructor({ models }: { models: readonly LanguageModelV4[] }) {
    if (models.length === 0) {
      throw new VelkrinStudioError(
        "At least one model must be provided in settings.models",
        ErrorKind.Validation,
      );
    }
    this.#models = models;
    // Two rounds through the list: three models get up to six attempts.
    this.#maxAttempts = 2 * models.length;
  }

  get modelId() {
    return this.#current.modelId;
  }

  get provider() {
    return this.#current.provider;
  }

  get supportedUrls() {
    return this.#current.supportedUrls;
  }

  async doGenerate(): Promise<never> {
    throw new VelkrinStudioError(
      "doGenerate is not supported for fallback model",
      ErrorKind.External,
    );
  }

  async doStream(options: LanguageModelV4CallOptions): Promise<LanguageModelV4StreamResult> {
    // Has to come before the flag is set, since it does nothing while the flag is true.
    this.#returnToFirstModelWhenDue();
    this.#isRetrying = true;
    try {
      for (let attempt = 1; ; attempt++) {
        try {
          const result = await this.#current.doStream(options);
          // The generator runs only when the stream is read, after this try has ended. Its
          // failures never reach the catch below, so it gets the attempt number and does its own
          // fallback.
          const parts = this.#forward(result.stream, options, attempt);
          // With the DOM's types in scope the global class has no `from`.
          const stream: unknown = NodeReadableStream.from(parts);
          return { ...result, stream: stream as typeof result.stream };
        } catch (error) {
          // Throws to end the loop. If it returns, the index already points to the model for the
          // next attempt.
          this.#switchAfterFailedCall(error, options, attempt);
        }
      }
    } finally {
      this.#isRetrying = false;
    }
  }

  get #current(): LanguageModelV4 {
    const model = this.#models[this.#currentIndex];
    if (model) return model;
    throw new VelkrinStudioError(
      `Model at index ${this.#currentIndex} not found`,
      ErrorKind.Internal,
    );
  }

  #returnToFirstModelWhenDue(): void {
    if (this.#isRetrying || this.#currentIndex === 0) return;
    if (Date.now() - this.#lastReset < MODEL_RESET_INTERVAL_MS) return;
    this.#currentIndex = 0;
    this.#lastReset = Date.now();
  }

  #switchToNextModel(): void {
    this.#currentIndex = (this.#currentIndex + 1) % this.#models.length;
  }

  /** Throws when no further attempt is to be made. */
  #switchAfterFailedCall(error: unknown, options: LanguageModelV4CallOptions, attempt: number) {
    // Checked before the kind of error, because a call that its caller ended may fail with an
    // error that looks retryable.
    if (options.abortSignal?.aborted) throw error;
    if (!isRetryableModelError(error)) {
      logger.warn(`Non-retryable error from model ${this.modelId}, not falling back`);
      throw error;
    }
    // With two models the limit is 4: failures 1 to 3 move the index 0, 1, 0, 1, and the fourth
    // throws.
    if (attempt >= this.#maxAttempts) {
      const count = this.#models.length;
      logger.error(`All ${count} models exhausted for stream after ${attempt} attempts`);
      throw exhausted(`All ${count} models failed for stream.`, error);
    }
    this.#switchToNextModel();
    logger.info(`Falling back to model ${this.modelId} (attempt ${attempt}/${this.#maxAttempts})`);
  }

  /** Forwards the parts of a stream, and falls back once if it fails before its output began. */
  async *#forward(
    source: ReadableStream<LanguageModelV4StreamPart>,
    options: LanguageModelV4CallOptions,
    attempt: number,
  ): AsyncGenerator<LanguageModelV4StreamPart> {
    let hasOutput = false;
    try {
      for await (const part of source) {
        // Thrown into the catch below, so that an error part and a broken stream take the same
        // path. After output has begun, or if it is not retryable, the error part goes to the
        // reader like any other.
        if (!hasOutput && part.type === "error" && isRetryableModelError(part.error)) {
          throw part.error;
        }
        // Parts from the set are passed on at once and not held back, so after a fallback the
        // reader gets the opening parts of both streams.
        hasOutput ||= !partsBeforeOutput.has(part.type);
        yield part;
      }
    } catch (error) {
      const isRetryable = !options.abortSignal?.aborted && isRetryableModelError(error);
      const max = this.#maxAttempts;
      if (hasOutput || !isRetryable || attempt >= max) {
        logger.warn(
          `Stream error not retryable (hasContent=${hasOutput}, retryable=${isRetryable}, attempts=${attempt}/${max}), propagating error`,
        );
        throw error;
      }
      // Comes before the limit is checked, so the index moves on even when this call gives up.
      this.#switchToNextModel();
      if (attempt + 1 >= max) {
        logger.error(`All models exhausted during streaming after ${max} attempts`);
        throw exhausted("All models failed during streaming.", error);
      }
      logger.info(
        `Stream error from model, falling back to ${this.modelId} (attempt ${attempt + 1}/${max})`,
      );
      // Read directly and not through #forward: if this second model refuses or breaks too, the
      // reader gets its error as it is, and no third model is tried.
      yield* (await this.#current.doStream(options)).stream;
    }
  }
}

/**
 * Keeps the last error as the cause. A record without a message is handed to errorMessage whole.
 */
function exhausted(text: string, cause: unknown): VelkrinStudioError {
  // An error inside a stream is the provider's plain record.
  const message = errorMessage(fieldOf(cause, "message") ?? cause);
  return new VelkrinStudioError(`${text} Last error: ${message}`, ErrorKind.External, { cause });
}
