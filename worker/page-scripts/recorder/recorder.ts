import type { RecordedAction, RecorderLocator } from "#bridge/shared/recorder/records.ts";
import { postToPanel } from "../panel.ts";
import {
  deepTarget,
  isContentEditable,
  isEditable,
  isInputOfType,
  resolveControl,
  retarget,
} from "./elements.ts";
import { removeHoverBox, showHoverBox } from "./hover-box.ts";
import { isClickKey, keyText, shouldRecordPress } from "./keys.ts";
import { selectorFor } from "./locator.ts";
import { SecretFields, secretPlaceholder } from "./secrets.ts";

const duplicateWindowMs = 50;
const implicitSubmitWindowMs = 100;

interface Located {
  element: Element;
  locator: RecorderLocator;
}

const locate = (element: Element): Located => ({ element, locator: selectorFor(element) });

/** Reports what the user does in the page. It never cancels an event, so the app runs unchanged. */
export class Recorder {
  readonly #allowUntrusted: boolean;
  readonly #secrets = new SecretFields();
  #listening: AbortController | undefined;
  #lastAction = { text: "", time: -Infinity };
  #lastEnter: { target: Element; time: number } | undefined;
  /** The field that is being typed into: keystrokes reuse its locator. */
  #typedField: Located | undefined;
  /**
   * What the pointer went down on, located before the app reacted. Menus and selects open or close
   * that early, and the click then arrives at another element or not at all.
   */
  #pressed: Located | undefined;

  constructor({ allowUntrusted }: { allowUntrusted: boolean }) {
    this.#allowUntrusted = allowUntrusted;
  }

  activate(): void {
    if (this.#listening) return;
    this.#listening = new AbortController();
    this.#secrets.watch();
    this.#listen("pointerdown", (event, target) => this.#onPointerDown(event, target));
    this.#listen("pointerup", (event) => this.#onPointerUp(event));
    this.#listen("click", (event, target) => this.#onClick(event, target));
    this.#listen("dblclick", (event, target) => this.#onDoubleClick(event, target));
    this.#listen("input", (event, target) => this.#onInput(event, target));
    this.#listen("change", (event, target) => this.#onChange(event, target));
    this.#listen("keydown", (event, target) => this.#onKeyDown(event, target));
    this.#listen("mousemove", (_event, target) => showHoverBox(this.#aimedAt(target)));
  }

  deactivate(): void {
    this.#listening?.abort();
    this.#listening = this.#typedField = this.#pressed = undefined;
    this.#secrets.stopWatching();
    removeHoverBox();
  }

  #listen<Type extends keyof DocumentEventMap>(
    type: Type,
    listener: (event: DocumentEventMap[Type], target: Element) => void,
  ): void {
    const onEvent = (event: DocumentEventMap[Type]) => {
      const target = deepTarget(event);
      if (target && (event.isTrusted || this.#allowUntrusted)) listener(event, target);
    };
    document.addEventListener(type, onEvent, { capture: true, signal: this.#listening?.signal });
  }

  #onPointerDown({ button }: PointerEvent, target: Element): void {
    this.#pressed = button === 0 ? this.#locateClicked(target) : undefined;
  }

  #onPointerUp(event: PointerEvent): void {
    // What it marks may be gone after the click; the next move shows it again.
    removeHoverBox();
    const pressed = this.#pressed;
    // The browser sends no click for an element that the app removed while it was pressed.
    setTimeout(() => {
      if (!pressed || this.#pressed !== pressed) return;
      this.#pressed = undefined;
      if (!pressed.element.isConnected)
        this.#emit({ kind: "click", locator: pressed.locator }, event);
    });
  }

  #onClick(event: MouseEvent, target: Element): void {
    const pressed = event.detail > 0 ? this.#pressed : undefined;
    this.#pressed = undefined;
    if (event.detail > 1 || this.#isImplicitSubmit(event, target)) return;
    this.#typedField = undefined;
    const clicked = pressed ?? this.#locateClicked(target);
    if (clicked) this.#emit({ kind: "click", locator: clicked.locator }, event);
  }

  /** The click that the browser sends to a form's button after Enter in one of its fields. */
  #isImplicitSubmit({ detail, timeStamp }: MouseEvent, target: Element): boolean {
    const enter = this.#lastEnter;
    if (detail !== 0 || !enter || enter.target === target) return false;
    return timeStamp - enter.time < implicitSubmitWindowMs;
  }

  #onDoubleClick(event: MouseEvent, target: Element): void {
    const clicked = this.#locateClicked(target);
    if (clicked) this.#emit({ kind: "dblclick", locator: clicked.locator }, event);
  }

  #onInput(event: Event, field: Element): void {
    if (!isEditable(field)) return;
    if (this.#typedField?.element !== field) this.#typedField = locate(field);
    const value = this.#secrets.has(field) ? secretPlaceholder : typedText(field);
    this.#emit({ kind: "fill", locator: this.#typedField.locator, value }, event);
  }

  #onChange(event: Event, control: Element): void {
    this.#typedField = undefined;
    const action = changeAction(control);
    if (action) this.#emit(action, event);
  }

  #onKeyDown(event: KeyboardEvent, target: Element): void {
    // Filling in a saved form sends key events without a key.
    if (!event.key) return;
    // Many keyboards type characters with Alt, and these would be part of the password.
    if (event.altKey && this.#secrets.has(target)) return;
    if (shouldRecordPress(event, target)) {
      this.#typedField = undefined;
      if (event.key === "Enter") this.#lastEnter = { target, time: event.timeStamp };
      this.#emit(pressAction(event, target), event);
    } else if (isClickKey(event, target)) this.#recordIfHandled(event, pressAction(event, target));
  }

  /** Selects and menus open on the key itself and cancel it, so that no click follows. */
  #recordIfHandled(event: KeyboardEvent, action: RecordedAction): void {
    const afterApp = (bubbled: Event) => {
      if (bubbled === event && event.defaultPrevented) this.#emit(action, event);
    };
    window.addEventListener("keydown", afterApp, { once: true });
  }

  #aimedAt(target: Element): Element {
    const element = resolveControl(target) ?? retarget(target);
    this.#secrets.note(element);
    return element;
  }

  /** Nothing for controls that are recorded by their input or change, and for file inputs. */
  #locateClicked(target: Element): Located | undefined {
    const element = this.#aimedAt(target);
    const isField = element.matches("select, input, textarea");
    const isButton = isInputOfType(element, "button", "submit", "reset", "image");
    return isField && !isButton ? undefined : locate(element);
  }

  /** A click on a label arrives twice: at the label and at its button. */
  #emit(action: RecordedAction, { timeStamp: time }: Event): void {
    const text = JSON.stringify(action);
    if (text === this.#lastAction.text && time - this.#lastAction.time < duplicateWindowMs) return;
    this.#lastAction = { text, time };
    postToPanel({ type: "velkrin-studio-recorder-action", action });
  }
}

function pressAction(event: KeyboardEvent, target: Element): RecordedAction {
  const element = retarget(target);
  const isPage = element === document.body || element === document.documentElement;
  return { kind: "press", ...(!isPage && { locator: selectorFor(element) }), key: keyText(event) };
}

function typedText(field: Element): string {
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) return field.value;
  return isContentEditable(field) ? field.innerText : "";
}

function changeAction(control: Element): RecordedAction | undefined {
  if (control instanceof HTMLSelectElement) {
    const values = Array.from(control.selectedOptions, ({ value }) => value);
    return { kind: "select", locator: selectorFor(control), values };
  }
  if (!(control instanceof HTMLInputElement)) return undefined;
  if (isInputOfType(control, "color", "range"))
    return { kind: "fill", locator: selectorFor(control), value: control.value };
  if (isInputOfType(control, "checkbox", "radio"))
    return { kind: control.checked ? "check" : "uncheck", locator: selectorFor(control) };
  return undefined;
}
