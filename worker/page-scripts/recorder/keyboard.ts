import type { RecordedAction } from "#bridge/shared/recorder/records.ts";
import { isDrawnText, isEditable, isInputOfType, retarget } from "./elements.ts";
import { isCharacter, keyText, shouldRecordIfHandled, shouldRecordPress } from "./keys.ts";
import { selectorFor } from "./locator.ts";
import { isElementVisible } from "./playwright-rules.js";
import { secretPlaceholder, type SecretFields } from "./secrets.ts";
import type { Steps } from "./steps.ts";
import { textOfField, TypedField } from "./typed-field.ts";
import { TypingReveals } from "./typing-reveals.ts";

/** Records what is typed, pressed and chosen. */
export class Keyboard {
  readonly reveals = new TypingReveals();
  readonly #steps: Steps;
  readonly #secrets: SecretFields;
  /** The field in which Enter is down. */
  #entered: Element | undefined;
  /** The empty field that a key went to. */
  #emptyField: Element | undefined;
  /** A character follows from the key that is down. */
  #isTyping = false;
  #hasCopied = false;

  constructor(steps: Steps, secrets: SecretFields) {
    this.#steps = steps;
    this.#secrets = secrets;
  }

  /** The click that the browser sends to a form's button after Enter in one of its fields. */
  isImplicitSubmit({ detail }: MouseEvent, target: Element): boolean {
    return detail === 0 && this.#entered !== undefined && this.#entered !== target;
  }

  onInput(field: Element): void {
    const choice = choiceAction(field);
    if (choice) this.#steps.post(choice);
    const isSlider = isInputOfType(field, "range", "color");
    if (!isSlider && (!isEditable(field) || this.#isFormattedText(field))) return;
    const steps = this.#steps;
    steps.settle();
    this.reveals.noteTyping();
    if (steps.typedField?.element !== field) {
      const typed = new TypedField(field, this.#emptyField === field, () => {
        if (steps.typedField === typed) this.#postTyped(typed);
      });
      steps.typedField = typed;
    }
    this.#postTyped(steps.typedField);
  }

  #postTyped(field: TypedField): void {
    const isSecret = this.#secrets.has(field.element);
    this.#steps.post(field.fill(isSecret ? secretPlaceholder : textOfField(field.element)));
  }

  /** A text in which each part may have a format of its own. What is typed goes to the caret. */
  #isFormattedText = (field: Element) => isDrawnText(field) && !this.#secrets.has(field);

  onKeyPress(event: KeyboardEvent, target: Element): void {
    this.#isTyping = true;
    if (event.key === "Enter") {
      const { recordKey } = this.#steps;
      // Some buttons take it from the browser, which then sends no click.
      if (recordKey) this.#steps.afterApp(() => event.defaultPrevented && recordKey());
      return;
    }
    this.#type(event.key, target);
    if (this.#isFormattedText(target)) return;
    // A field with a mask writes each character itself, and the browser sends no event for its input.
    const before = textOfField(target);
    this.#steps.afterApp(() => {
      if (!event.defaultPrevented || textOfField(target) === before) return;
      if (this.#secrets.has(target)) this.onInput(target);
      else this.#addTyped(event.key, target);
    });
  }

  /** Some characters come from no key: those of emoji pickers and dictation, or composed ones. */
  onBeforeInput(event: InputEvent, target: Element): void {
    if (event.inputType === "insertText" && !this.#isTyping) this.#type(event.data, target);
  }

  #type(text: string | null, target: Element): void {
    if (!text || !this.#isFormattedText(target)) return;
    this.#steps.settle();
    this.#addTyped(text, target);
  }

  #addTyped(text: string, target: Element): void {
    const steps = this.#steps;
    if (steps.typedField?.element !== target)
      steps.typedField = new TypedField(target, false, () => {});
    steps.post(steps.typedField.type(text));
  }

  onCompositionEnd(event: CompositionEvent, target: Element): void {
    this.#type(event.data, target);
  }

  onCopy(): void {
    this.#hasCopied = true;
  }

  /** What another program has copied is missing in a replay. */
  onPaste(event: ClipboardEvent, target: Element): void {
    const text = event.clipboardData?.getData("text/plain") ?? "";
    if (this.#hasCopied) return;
    if (text && this.#isFormattedText(target)) this.#type(text, target);
    else
      this.#steps.afterApp(() => {
        if (event.defaultPrevented) this.#steps.post({ kind: "skipped", what: "pasting." });
      });
  }

  onChange(): void {
    this.#steps.typedField = undefined;
  }

  onKeyDown(event: KeyboardEvent, target: Element): void {
    // Filling in a saved form sends key events without a key.
    if (!event.key) return;
    this.#steps.settle();
    this.#steps.recordKey = this.#entered = undefined;
    this.#emptyField = isEditable(target) && !textOfField(target) ? target : undefined;
    if (isCharacter(event) && this.#secrets.has(target)) return;
    // With Tab, a field tells the app what was typed into it, and closes its list or calendar.
    const isLeft = event.key === "Tab" && isEditable(target);
    // In an empty one, Backspace removes the entry before it, if there is any.
    const isRemoving = event.key === "Backspace" && this.#emptyField === target;
    const isRecorded = isLeft || isRemoving || shouldRecordPress(event, target);
    if (!isRecorded && !shouldRecordIfHandled(event)) return;
    const action = pressAction(event, target, this.#steps.typedField);
    const offer = this.#offeredTo(target, event.key);
    const post = () => {
      if (offer) this.#steps.post(offer);
      this.#steps.post(action);
    };
    if (isRecorded) {
      if (event.key === "Enter") this.#entered = target;
      post();
    } else {
      if (!isEditable(target) && event.key !== "Tab") this.#steps.recordKey = post;
      this.#steps.afterApp(() => {
        if (event.defaultPrevented || this.#steps.hasAsked()) post();
      });
    }
  }

  /** What the field's list has to show before the key goes on in it, or chooses from it. */
  #offeredTo(field: Element, key: string): RecordedAction | undefined {
    const isTyped = this.#steps.typedField?.element === field;
    if (key !== "Enter" && !(isTyped && ["Tab", "ArrowDown", "ArrowUp"].includes(key)))
      return undefined;
    const active = activeEntry(field);
    if (active || !isTyped || key === "Tab") return active;
    return this.reveals.firstEntry().map(waitForEntry).find(Boolean);
  }

  /** The first key on a cell of a sheet opens its editor, which then takes the others. */
  onFocus(target: Element): void {
    const { recordKey } = this.#steps;
    if (!recordKey || !isEditable(target)) return;
    this.#steps.forget();
    recordKey();
  }

  onKeyUp(target: Element): void {
    this.#isTyping = false;
    this.#entered = undefined;
    const { typedField } = this.#steps;
    if (typedField?.element === target) typedField.onKeyUp();
  }
}

/** What Enter chooses in the list of a field. Many lists follow the typing only after a moment. */
function activeEntry(field: Element): RecordedAction | undefined {
  const active = field.ariaActiveDescendantElement?.textContent;
  if (active) return { kind: "waitFor", locator: selectorFor(field), active };
  // Some lists only mark it, and in others the marked ones are those chosen before.
  const marked = (field.ariaControlsElements ?? []).flatMap((list) => [
    ...list.querySelectorAll("[aria-selected=true]"),
  ]);
  return marked.length === 1 ? waitForEntry(marked[0]!) : undefined;
}

/** By its place among others, an entry could be found before they have changed. */
function waitForEntry(entry: Element): RecordedAction | undefined {
  const locator = selectorFor(entry);
  if (locator.kind === "css" || locator.nth !== undefined) return undefined;
  const state = isElementVisible(entry) ? undefined : "attached";
  return { kind: "waitFor", locator, ...(state && { state }) };
}

function pressAction(
  event: KeyboardEvent,
  target: Element,
  typed: TypedField | undefined,
): RecordedAction {
  if (typed?.element === target && isCharacter(event))
    return { kind: "press", key: keyText(event) };
  const element = retarget(target);
  const isPage = element === document.body || element === document.documentElement;
  const locator = isPage ? undefined : selectorFor(element);
  // Some rows show what is typed in them at once, and are found by it. The field still has the focus.
  const isRenamed = typed?.element === element && !isSame(typed.locator, locator);
  return { kind: "press", ...(locator && !isRenamed && { locator }), key: keyText(event) };
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/** With the event for each input: that for a change does not leave a web component. */
function choiceAction(control: Element): RecordedAction | undefined {
  if (control instanceof HTMLSelectElement) {
    const values = Array.from(control.selectedOptions, ({ value }) => value);
    return { kind: "select", locator: selectorFor(control), values };
  }
  if (isInputOfType(control, "file")) return { kind: "skipped", what: "choosing a file." };
  return undefined;
}
