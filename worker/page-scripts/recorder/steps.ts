import type { RecordedAction } from "#bridge/shared/recorder/records.ts";
import { postToPanel } from "../panel.ts";
import type { Aim } from "./aim.ts";
import type { TypedField } from "./typed-field.ts";

/** Posts the steps in the order in which they were done. */
export class Steps {
  /** The field that is being typed into. Any other step ends it. */
  typedField: TypedField | undefined;
  /** Records the last key, which went to no field. Any step ends it. */
  recordKey: (() => void) | undefined;
  #decide: (() => void) | undefined;
  /** The answers to what the app has asked while it handled a step that still has to be decided. */
  #answers: RecordedAction[] = [];

  post(action: RecordedAction): void {
    if (action.kind !== "fill") this.typedField = undefined;
    this.recordKey = undefined;
    postToPanel({ type: "velkrin-studio-recorder-action", action });
  }

  /** Posts what was done to an element, after what makes it show. */
  postOn({ scroll, hover }: Aim, action: RecordedAction): void {
    if (scroll) this.post(scroll);
    if (hover) this.post({ kind: "hover", locator: hover });
    this.post(action);
  }

  /** Calls `decide` once the app has handled the current event, and before any later step. */
  afterApp(decide: () => void): void {
    if (this.#decide) this.settle();
    this.#decide = decide;
    setTimeout(() => {
      if (this.#decide === decide) this.settle();
    });
  }

  /** Decides now what still waits for the app. */
  settle(): void {
    const decide = this.#decide;
    this.#decide = undefined;
    decide?.();
    for (const answer of this.#answers.splice(0)) this.post(answer);
  }

  /** Posts how the user has answered a question, after the step that led to it. */
  postAnswer(answer: RecordedAction): void {
    if (this.#decide) this.#answers.push(answer);
    else this.post(answer);
  }

  hasAsked = () => this.#answers.length > 0;

  /** For when another event tells more. */
  forget(): void {
    this.#decide = undefined;
  }
}
