import type { RecordedAction, RecorderLocator } from "#bridge/shared/recorder/records.ts";
import { isEditable, isInputOfType, retarget } from "./elements.ts";
import { keyText, shouldRecordIfHandled, shouldRecordPress } from "./keys.ts";
import { selectorFor } from "./locator.ts";
import { secretPlaceholder, type SecretFields } from "./secrets.ts";
import type { Steps } from "./steps.ts";
import { textOfField, TypedField } from "./typed-field.ts";

const implicitSubmitWindowMs = 100;

/** Records what is typed, pressed and chosen. */
export class Keyboard {
  readonly #steps: Steps;
  readonly #secrets: SecretFields;
  #lastEnter: { target: Element; time: number } | undefined;
  /** The empty field that a key went to. */
  #emptyField: Element | undefined;

  constructor(steps: Steps, secrets: SecretFields) {
    this.#steps = steps;
    this.#secrets = secrets;
  }

  /** The click that the browser sends to a form's button after Enter in one of its fields. */
  isImplicitSubmit({ detail, timeStamp }: MouseEvent, target: Element): boolean {
    const enter = this.#lastEnter;
    if (detail !== 0 || !enter || enter.target === target) return false;
    return timeStamp - enter.time < implicitSubmitWindowMs;
  }

  onInput(event: Event, field: Element): void {
    if (!isEditable(field)) return;
    const steps = this.#steps;
    steps.settle();
    if (steps.typedField?.element !== field) {
      const typed = new TypedField(field, this.#emptyField === field, () => {
        if (steps.typedField === typed) this.#postTyped(typed, event);
      });
      steps.typedField = typed;
    }
    this.#postTyped(steps.typedField, event);
  }

  #postTyped(field: TypedField, event: Event): void {
    const isSecret = this.#secrets.has(field.element);
    this.#steps.post(field.fill(isSecret ? secretPlaceholder : textOfField(field.element)), event);
  }

  onChange(event: Event, control: Element): void {
    this.#steps.typedField = undefined;
    const action = changeAction(control);
    if (action) this.#steps.post(action, event);
  }

  onKeyDown(event: KeyboardEvent, target: Element): void {
    // Filling in a saved form sends key events without a key.
    if (!event.key) return;
    // Many keyboards type characters with Alt, and these would be part of the password.
    if (event.altKey && this.#secrets.has(target)) return;
    this.#steps.settle();
    this.#emptyField = isEditable(target) && !textOfField(target) ? target : undefined;
    const isRecorded = shouldRecordPress(event, target);
    if (!isRecorded && !shouldRecordIfHandled(event, target)) return;
    const action = pressAction(event, target, this.#steps.typedField);
    const chosen = event.key === "Enter" ? activeOption(target) : undefined;
    const post = () => {
      if (chosen) this.#steps.post({ kind: "waitFor", locator: chosen }, event);
      this.#steps.post(action, event);
    };
    if (isRecorded) {
      if (event.key === "Enter") this.#lastEnter = { target, time: event.timeStamp };
      post();
    } else {
      this.#steps.afterApp(() => {
        if (event.defaultPrevented) post();
      });
    }
  }

  onKeyUp(target: Element): void {
    const { typedField } = this.#steps;
    if (typedField?.element === target) typedField.onKeyUp();
  }
}

/** What Enter chooses in the list of a field. Many lists follow the typing only after a moment. */
function activeOption(field: Element): RecorderLocator | undefined {
  const named = (attribute: string) => {
    const root = field.getRootNode();
    const id = field.getAttribute(attribute) ?? "";
    return root instanceof Document || root instanceof ShadowRoot ? root.getElementById(id) : null;
  };
  // Some lists only mark it, and in others the marked ones are those chosen before.
  const marked = named("aria-controls")?.querySelectorAll("[aria-selected=true]") ?? [];
  const option = named("aria-activedescendant") ?? (marked.length === 1 ? marked[0] : undefined);
  const locator = option ? selectorFor(option) : undefined;
  // By its place among others it could be found before they have changed.
  return locator?.kind !== "css" && locator?.nth === undefined ? locator : undefined;
}

function pressAction(
  event: KeyboardEvent,
  target: Element,
  typed: TypedField | undefined,
): RecordedAction {
  const element = retarget(target);
  const isPage = element === document.body || element === document.documentElement;
  const locator = isPage ? undefined : selectorFor(element);
  // Some rows show what is typed in them at once, and are found by it. The field still has the focus.
  const isRenamed = typed?.element === element && !isSame(typed.locator, locator);
  return { kind: "press", ...(locator && !isRenamed && { locator }), key: keyText(event) };
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

function changeAction(control: Element): RecordedAction | undefined {
  if (control instanceof HTMLSelectElement) {
    const values = Array.from(control.selectedOptions, ({ value }) => value);
    return { kind: "select", locator: selectorFor(control), values };
  }
  if (isInputOfType(control, "color", "range"))
    return { kind: "fill", locator: selectorFor(control), value: control.value };
  if (isInputOfType(control, "file")) return { kind: "skipped", what: "choosing a file." };
  return undefined;
}
