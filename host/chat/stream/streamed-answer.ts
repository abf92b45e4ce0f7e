import {
  hashText,
  replaceTail,
  type StreamingPatch,
} from "#bridge/shared/chat-turns/streaming-patch.ts";
import { createLogger } from "#host/base/logging.ts";

const logger = createLogger("chat_stream_handlers");

const saveIntervalMs = 150;
/** On a busy disk, saving a long text takes no more than this share of the time. */
export const maxShare = 0.05;

interface AnswerTargets {
  send(patch: StreamingPatch): void;
  store(text: string): void;
}

/**
 * The growing text of an assistant message. Windows receive every piece, the database the whole
 * text at intervals. A piece costs the same however long the text is.
 */
export class StreamedAnswer {
  readonly #targets: AnswerTargets;
  #sent = hashText("");
  #isStored = true;
  #isClosed = false;
  #pause: NodeJS.Timeout | undefined;

  constructor(targets: AnswerTargets) {
    this.#targets = targets;
  }

  get text(): string {
    return this.#sent.text;
  }

  append(piece: string): void {
    if (piece !== "") this.#replaceFrom(this.text.length, piece);
  }

  /** Puts a text in place of the last `length` code units. */
  replaceEnd(length: number, text: string): void {
    if (length > 0) this.#replaceFrom(this.text.length - length, text);
    else this.append(text);
  }

  /** Takes back everything after the first `length` code units. */
  truncate(length: number): void {
    if (length < this.text.length) this.#replaceFrom(length, "");
  }

  /** Changes finished parts of the text, and throws unless that is stored. False once closed. */
  edit(change: (text: string) => string): boolean {
    if (this.#isClosed) return false;
    const text = change(this.text);
    this.#targets.store(text);
    this.rewrite(text);
    return true;
  }

  /** All that follows the first change is sent again. */
  rewrite(text: string): void {
    let same = 0;
    while (same < text.length && text[same] === this.text[same]) same++;
    this.#replaceFrom(same, text.slice(same));
  }

  /** Stores the text now. A failure only delays it: the end of the turn stores it again. */
  save(): void {
    if (this.#isStored) return;
    try {
      this.#targets.store(this.text);
      this.#isStored = true;
    } catch (error) {
      logger.error("Failed to save the streaming answer:", error);
    }
  }

  /** Ends the saving at intervals, and returns the text for the turn to store. */
  close(): string {
    clearTimeout(this.#pause);
    this.#isClosed = true;
    this.#isStored = true;
    return this.text;
  }

  #replaceFrom(offset: number, content: string): void {
    const { next, patch } = replaceTail(this.#sent, offset, content);
    this.#sent = next;
    this.#isStored = false;
    if (!this.#pause) this.#saveAndPause();
    this.#targets.send(patch);
  }

  #saveAndPause(): void {
    const started = performance.now();
    this.save();
    const pauseMs = (performance.now() - started) / maxShare;
    this.#pause = setTimeout(
      () => {
        this.#pause = undefined;
        if (!this.#isStored) this.#saveAndPause();
      },
      Math.max(saveIntervalMs, pauseMs),
    );
  }
}
