import { type Aim, aimedAt, aimOfClick } from "./aim.ts";
import { Drag } from "./drag.ts";
import { deepTarget, isToggle, resolveControl, retarget } from "./elements.ts";
import type { Point } from "./hit-test.ts";
import { removeHoverBox, showHoverBox } from "./hover-box.ts";
import { HoverReveals } from "./hover-reveals.ts";
import type { Keyboard } from "./keyboard.ts";
import { heldModifiers } from "./keys.ts";
import { selectorFor } from "./locator.ts";
import { PointerShapes } from "./pointer-shapes.ts";
import { ScrollReveals } from "./scroll-reveals.ts";
import type { SecretFields } from "./secrets.ts";
import type { Steps } from "./steps.ts";

/** Records clicks and drags. */
export class Pointer {
  readonly reveals = new HoverReveals();
  readonly scrolls = new ScrollReveals();
  readonly #shapes = new PointerShapes();
  #at: Point | undefined;
  readonly #steps: Steps;
  readonly #secrets: SecretFields;
  readonly #keyboard: Keyboard;
  /**
   * What the pointer went down on, located before the app reacted. Menus and selects open or close
   * that early, and the click then arrives at another element or not at all.
   */
  #pressed: Aim | undefined;
  #drag: Drag | undefined;
  #isBrowsersDrag = false;
  /** The browser sends a click after a drag, too, to what holds both ends. */
  #hasDragged = false;
  #lastClick: MouseEvent | undefined;
  #lastAims: Aim[] = [];
  /** A click on the label of a checkbox, until the checkbox gets its own. */
  #labelClick: { control: HTMLInputElement; aim: Aim | undefined } | undefined;

  constructor(steps: Steps, secrets: SecretFields, keyboard: Keyboard) {
    this.#steps = steps;
    this.#secrets = secrets;
    this.#keyboard = keyboard;
  }

  onOver(event: PointerEvent, target: Element): void {
    this.#secrets.note(aimedAt(target));
    // A dialog may open below a pointer that rests. What shows then is not due to where that is.
    const { x, y } = this.#at ?? {};
    if (event.clientX !== x || event.clientY !== y) this.reveals.noteHover(target);
  }

  onMove(event: PointerEvent, target: Element): void {
    const at = (this.#at = pointOf(event));
    if (event.buttons === 0) this.loseDrag();
    this.#drag?.move(at);
    this.#shapes.noteMove(at);
    showHoverBox(aimedAt(target));
  }

  /** Nothing tells a page in a frame that the button was released outside of it. */
  loseDrag(): void {
    const isLost = this.#drag?.hasBegun && !this.#isBrowsersDrag;
    this.#drag = undefined;
    if (isLost)
      this.#steps.post({ kind: "skipped", what: "a drag that ended outside of the page." });
  }

  onDown(event: PointerEvent, target: Element): void {
    this.loseDrag();
    this.#isBrowsersDrag = false;
    this.#steps.settle();
    // What changes from now on is no answer to its keys.
    this.#steps.typedField = this.#steps.recordKey = undefined;
    const at = pointOf(event);
    this.#pressed = event.button === 0 ? this.#aim(target, at) : undefined;
    this.#drag = this.#pressed && new Drag(this.#pressed, at);
    this.#hasDragged = false;
    this.reveals.notePress();
  }

  onUp(event: PointerEvent): void {
    // What it marks may be gone after the click; the next move shows it again.
    removeHoverBox();
    const at = pointOf(event);
    const pressed = this.#pressed;
    const hasLeft = this.#drag?.hasLeft(at) === true;
    const drag = this.#drag?.end(at, false);
    this.#hasDragged = hasLeft || drag !== undefined;
    this.#drag = undefined;
    if (pressed && drag) this.#steps.postOn(pressed, drag);
    // The browser sends no click for an element that the app removed while it was pressed.
    this.#steps.afterApp(() => {
      if (!pressed || this.#pressed !== pressed) return;
      this.#pressed = undefined;
      if (!drag && !pressed.target.isConnected)
        this.#steps.postOn(pressed, clickOn(pressed, event));
    });
  }

  /** The browser's own way to drag: it sends no more pointer events. */
  onDragStart(): void {
    this.#isBrowsersDrag = true;
    this.#drag?.begin();
  }

  onDrop(event: DragEvent): void {
    const pressed = this.#pressed;
    const drag = this.#drag?.end(pointOf(event), true);
    this.#drag = this.#pressed = undefined;
    if (pressed && drag) this.#steps.postOn(pressed, drag);
    else if (event.dataTransfer?.files.length)
      this.#steps.post({ kind: "skipped", what: "dropping a file." });
  }

  onClick(event: MouseEvent, target: Element): void {
    if (this.#hasDragged && event.detail > 0) return;
    const pressed = event.detail > 0 ? this.#pressed : undefined;
    this.#pressed = undefined;
    const control = resolveControl(target);
    if (control && isToggle(control)) {
      this.#onToggle(event, control, pressed);
      return;
    }
    this.#steps.settle();
    // A click on a label arrives twice, with the same time and count: there and at its field or button.
    const former = this.#lastClick;
    this.#lastClick = event;
    if (former?.timeStamp === event.timeStamp && former.detail === event.detail) return;
    if (this.#keyboard.isImplicitSubmit(event, target)) return;
    const clicked = pressed ?? this.#aim(target);
    if (!clicked) return;
    this.#lastAims = [...this.#lastAims.slice(-1), clicked];
    const click = clickOn(clicked, event);
    // During quick clicks the pointer rests, so what shows needs no step.
    if (event.detail > 1) this.#steps.post(click);
    else this.#steps.postOn(clicked, click);
  }

  /**
   * A click on a label arrives twice: at the label, and at its checkbox with the new state. Some apps
   * redraw or remove the row on it, and then there is no checkbox whose state a replay could check.
   */
  #onToggle(event: MouseEvent, control: HTMLInputElement, pressed: Aim | undefined): void {
    const viaLabel = this.#labelClick?.control === control ? this.#labelClick : undefined;
    if (viaLabel) this.#steps.forget();
    const aim = viaLabel?.aim ?? pressed ?? this.#aim(control);
    const hasToggled = deepTarget(event) === control;
    const { checked } = control;
    this.#steps.afterApp(() => {
      this.#labelClick = undefined;
      if (!aim || control.disabled) return;
      const isKept = control.isConnected && control.checked === checked;
      // Playwright checks a checkbox or its label, and no other element.
      const isChecked = hasToggled && isKept && resolveControl(aim.element) === control;
      const change = { kind: checked ? "check" : "uncheck", locator: aim.locator } as const;
      this.#steps.postOn(aim, isChecked ? change : clickOn(aim, event));
    });
    this.#labelClick = hasToggled ? undefined : { control, aim };
  }

  /**
   * The first click may have renamed the element, which a replay finds by its name before that. When it has
   * brought another one there, the panel keeps two clicks, between which a replay waits for that.
   */
  onDoubleClick(target: Element): void {
    this.#steps.settle();
    const control = resolveControl(target);
    if (control && isToggle(control)) return;
    const [first, second] = this.#lastAims;
    const aim = first?.element === second?.element ? first : second;
    if (aim) this.#steps.post({ kind: "dblclick", ...placeOf(aim) });
  }

  /** The browser's own menu acts on nothing in the page. */
  onContextMenu(event: MouseEvent, target: Element): void {
    const aim = this.#aim(target, pointOf(event));
    this.#steps.afterApp(() => {
      if (aim && event.defaultPrevented)
        this.#steps.postOn(aim, { ...clickOn(aim, event), button: "right" });
    });
  }

  #aim(pointed: Element, at?: Point): Aim | undefined {
    const target = at ? this.#shapes.under(pointed, at) : pointed;
    this.#secrets.note(aimedAt(target));
    const aim = aimOfClick(target, at);
    if (!aim) return undefined;
    const cause = at && this.reveals.causeOf(aim.element);
    const scroll = this.scrolls.causeOf(aim.element);
    return {
      ...aim,
      ...(cause && { hover: selectorFor(retarget(cause)) }),
      ...(scroll && { scroll: { kind: "scroll", locator: aim.locator, ...scroll } }),
    };
  }
}

const pointOf = ({ clientX: x, clientY: y }: MouseEvent): Point => ({ x, y });

const placeOf = ({ locator, position }: Aim) => ({ locator, ...(position && { position }) });

function clickOn(aim: Aim, event: MouseEvent) {
  const modifiers = heldModifiers(event);
  return {
    kind: "click" as const,
    ...placeOf(aim),
    ...(modifiers.length > 0 && { modifiers }),
  };
}
