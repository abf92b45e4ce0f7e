/*
 * Turns DOM events into recorded steps by handing them to one Pointer and one Keyboard, which
 * share a single Steps queue and a single SecretFields. A step may wait in Steps until the app has
 * handled the event, so answers to the page's questions can be posted after the step that led to
 * them. One AbortController marks the recording as running and ends its listeners and the
 * observers tied to its signal. A Recorder can be activated again after deactivate.
 */
import { ownMenuClass, ownMenuEvent } from "#bridge/shared/preview-page/own-menu.ts";
import { deepTarget } from "./elements.ts";
import { EmbeddedFrames, type OwnScript } from "./embedded-frames.ts";
import { removeHoverBox } from "./hover-box.ts";
import { Keyboard } from "./keyboard.ts";
import { Pointer } from "./pointer.ts";
import { watchQuestions } from "./questions.ts";
import { SecretFields } from "./secrets.ts";
import { watchStateClasses } from "./state-classes.ts";
import { Steps } from "./steps.ts";

/** Reports what the user does in the page. It never cancels an event, so the app runs unchanged. */
export class Recorder {
  readonly #allowUntrusted: boolean;
  readonly #steps = new Steps();
  readonly #secrets = new SecretFields();
  readonly #keyboard = new Keyboard(this.#steps, this.#secrets);
  readonly #pointer = new Pointer(this.#steps, this.#secrets, this.#keyboard);
  readonly #frames: EmbeddedFrames;
  #listening: AbortController | undefined;

  constructor({ allowUntrusted, script }: { allowUntrusted: boolean; script: OwnScript }) {
    this.#allowUntrusted = allowUntrusted;
    this.#frames = new EmbeddedFrames(this.#steps, script);
    // Set up once and not tied to a signal, so the callback itself drops answers given while no
    // recording runs.
    watchQuestions((answer) => {
      if (this.#listening) this.#steps.postAnswer(answer);
    });
  }

  /**
   * A second call while recording does nothing, and its token is ignored. The controller has to
   * exist before the first #listen call, which reads its signal; without one, deactivate could not
   * remove the listeners.
   */
  activate(token: string): void {
    if (this.#listening) return;
    this.#frames.arm(token);
    this.#listening = new AbortController();
    this.#secrets.watch();
    watchStateClasses(this.#listening.signal);
    this.#pointer.reveals.watch(this.#listening.signal);
    this.#pointer.scrolls.watch(this.#listening.signal);
    this.#keyboard.reveals.watch(this.#listening.signal);
    const [pointer, keyboard] = [this.#pointer, this.#keyboard];
    this.#listen("pointerover", (event, target) => pointer.onOver(event, target));
    // Some apps already react to where the pointer goes, as React does.
    this.#listen("pointerout", (event) => {
      if (event.relatedTarget instanceof Element) pointer.onOver(event, event.relatedTarget);
    });
    this.#listen("pointermove", (event, target) => pointer.onMove(event, target));
    this.#listen("pointerdown", (event, target) => {
      this.#frames.settle();
      pointer.onDown(event, target);
    });
    this.#listen("pointerup", (event) => pointer.onUp(event));
    this.#listen("dragstart", () => pointer.onDragStart());
    this.#listen("drop", (event) => pointer.onDrop(event));
    this.#listen("click", (event, target) => pointer.onClick(event, target));
    this.#listen("dblclick", (_event, target) => pointer.onDoubleClick(target));
    this.#listen("contextmenu", (event, target) => pointer.onContextMenu(event, target));
    // Drops the waiting step without posting it. Registered outside #listen, so neither the target
    // test nor the trust test applies to this event.
    addEventListener(ownMenuEvent, () => this.#steps.forget(), { signal: this.#listening.signal });
    this.#listen("input", (_event, target) => keyboard.onInput(target));
    this.#listen("change", () => keyboard.onChange());
    this.#listen("keydown", (event, target) => {
      pointer.reveals.notePress();
      keyboard.onKeyDown(event, target);
    });
    this.#listen("keypress", (event, target) => keyboard.onKeyPress(event, target));
    this.#listen("beforeinput", (event, target) => keyboard.onBeforeInput(event, target));
    this.#listen("compositionend", (event, target) => keyboard.onCompositionEnd(event, target));
    this.#listen("copy", () => keyboard.onCopy());
    this.#listen("cut", () => keyboard.onCopy());
    this.#listen("paste", (event, target) => keyboard.onPaste(event, target));
    this.#listen("focusin", (_event, target) => keyboard.onFocus(target));
    this.#listen("keyup", (_event, target) => keyboard.onKeyUp(target));
  }

  deactivate(): void {
    // Settling comes first because the timer in afterApp isn't cancelled: with nothing left
    // waiting, it finds no step to post after the recording has ended.
    this.settle();
    this.#listening?.abort();
    this.#listening = undefined;
    this.#frames.disarm();
    this.#secrets.stopWatching();
    removeHoverBox();
  }

  /** Posts what still waits for the app to react. */
  settle(): void {
    this.#pointer.loseDrag();
    this.#steps.settle();
    // Cleared after the queue is settled, since a waiting decision may post a fill, which leaves
    // typedField set.
    this.#steps.typedField = undefined;
    this.#frames.follow();
  }

  #listen<Type extends keyof DocumentEventMap>(
    type: Type,
    listener: (event: DocumentEventMap[Type], target: Element) => void,
  ): void {
    const onEvent = (event: DocumentEventMap[Type]) => {
      const target = deepTarget(event);
      if (!target || target.className === ownMenuClass) return;
      // Events that a script dispatches, such as those from element.click(), have isTrusted false
      // and count only with allowUntrusted.
      if (event.isTrusted || this.#allowUntrusted) listener(event, target);
    };
    // Capturing at the document sees the event before handlers further down, even if one of them
    // stops its propagation.
    document.addEventListener(type, onEvent, { capture: true, signal: this.#listening?.signal });
  }
}
