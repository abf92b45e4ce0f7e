import { setTimeout } from "node:timers/promises";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";

const log = createLogger("morvint-local-engine");

/** A chunk carries the whole text up to this many UTF-16 code units. */
const maxWholeText = 64_000;
const maxFailures = 3;
const failurePauseMs = 250;

/** `text` replaces what the phone has; without it, `delta` is appended. */
export interface AnswerChunk {
  delta?: string;
  text?: string;
}

/** Keeps a phone's copy of an answer up to date, with one chunk in flight at a time. */
export class AnswerStream {
  /** Set once chunks had to be given up. */
  error: string | undefined;
  readonly #send: (chunk: AnswerChunk) => Promise<void>;
  #text = "";
  #delivered = "";
  #failures = 0;
  #flushing: Promise<void> | undefined;

  constructor(send: (chunk: AnswerChunk) => Promise<void>) {
    this.#send = send;
  }

  get text(): string {
    return this.#text;
  }

  /** Changes that come while a chunk is in flight are merged into the next one. */
  update(text: string): void {
    this.#text = text;
    if (text !== this.#delivered) this.#flushing ??= this.#flush();
  }

  async drain(): Promise<void> {
    while (this.#flushing) await this.#flushing;
  }

  async #flush(): Promise<void> {
    do await this.#sendNextChunk();
    while (this.#text !== this.#delivered);
    this.#flushing = undefined;
  }

  async #sendNextChunk(): Promise<void> {
    const isAppended = this.#text.startsWith(this.#delivered);
    // A long text that was rewritten starts again with its beginning; the rest follows as a delta.
    const next = isAppended ? this.#text : this.#text.slice(0, maxWholeText);
    try {
      await this.#send({
        delta: isAppended ? next.slice(this.#delivered.length) : undefined,
        text: next.length <= maxWholeText ? next : undefined,
      });
      this.#delivered = next;
      this.#failures = 0;
    } catch (error) {
      log.error("Error emitting chat chunk to relay:", errorMessage(error));
      if (++this.#failures >= maxFailures) {
        this.error = "The mobile relay could not deliver the stream after several retries.";
        this.#delivered = this.#text;
      }
      await setTimeout(failurePauseMs);
    }
  }
}
