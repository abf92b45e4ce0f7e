/**
 * Holds back note edits until typing rests for 600 ms or a flush comes first, then sends the last
 * text to `save`. One map keeps what is still unsent, another the newest edit, by which a failed
 * save knows whether newer text has followed.
 */
const delayMs = 600;

interface Callbacks {
  save(versionId: string, note: string): Promise<unknown>;
  /** The latest text of a note was not saved; `note` is what stood there before it. */
  onFailure(versionId: string, note: string | null): void;
}

interface Edit {
  note: string;
  previousNote: string | null;
  timer: ReturnType<typeof setTimeout>;
}

/** Saves the notes of an app's versions when the typing pauses. */
export class NoteSaver {
  readonly #callbacks: Callbacks;
  readonly #unsent = new Map<string, Edit>();
  readonly #latest = new Map<string, Edit>();

  constructor(callbacks: Callbacks) {
    this.#callbacks = callbacks;
  }

  change(versionId: string, note: string, shownNote: string | null): void {
    const earlier = this.#unsent.get(versionId);
    clearTimeout(earlier?.timer);
    const timer = setTimeout(() => this.flush(versionId), delayMs);
    // A burst falls back to the note before its first keystroke: "a" typed on to "ab" and "abc"
    // still returns to "a".
    const edit = { note, previousNote: earlier ? earlier.previousNote : shownNote, timer };
    this.#unsent.set(versionId, edit);
    this.#latest.set(versionId, edit);
  }

  flush(versionId: string): void {
    const edit = this.#unsent.get(versionId);
    if (!edit) return;
    clearTimeout(edit.timer);
    this.#unsent.delete(versionId);
    this.#callbacks.save(versionId, edit.note).catch(() => {
      // An older save that fails must not put its previous note over text typed since.
      if (this.#latest.get(versionId) === edit)
        this.#callbacks.onFailure(versionId, edit.previousNote);
    });
  }

  flushAll(): void {
    for (const versionId of this.#unsent.keys()) this.flush(versionId);
  }
}
