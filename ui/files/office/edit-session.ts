import { errorMessage } from "#bridge/shared/errors.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";

/** The state of one editor. It lives outside React, so that unsaved edits outlive their view. */
export abstract class EditSession<State extends { isSaving: boolean } = { isSaving: boolean }> {
  state: State;
  readonly #listeners = new Set<() => void>();
  #mustSave = false;

  constructor(state: State) {
    this.state = state;
  }

  abstract get isDirty(): boolean;

  /** Changes with each edit. */
  abstract get present(): unknown;

  /** The file with the edits, as a save would write it: its text, or its bytes in base64. */
  abstract encode(): Promise<string>;

  /** Takes over the selection and the caret from the session that showed the file before. */
  abstract resume(former: this, focused: Element | null): void;

  /** Writes the edits and notes them as saved. Returns the text of the toast. */
  protected abstract write(): Promise<Phrase>;

  subscribe = (listener: () => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  set(change: Partial<State> | { isSaving: boolean }): void {
    this.state = { ...this.state, ...change };
    for (const listener of this.#listeners) listener();
  }

  /** A save that is asked for during another one follows it. */
  async save(): Promise<void> {
    this.#mustSave = true;
    if (this.state.isSaving) return;
    this.set({ isSaving: true });
    try {
      do {
        this.#mustSave = false;
        showSuccess(await this.write());
      } while (this.#mustSave && this.isDirty);
    } catch (error) {
      showError(phrase("home:files.office.failedSave", { error: errorMessage(error) }));
    } finally {
      this.set({ isSaving: false });
    }
  }
}
