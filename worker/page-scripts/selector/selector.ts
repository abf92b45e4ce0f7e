import type { ComponentBox } from "#bridge/shared/preview-page/messages.ts";
import {
  findAllByAttribute,
  findByAttribute,
  idAttribute,
  nameAttribute,
  runtimeIdAttribute,
  viewportBox,
} from "../dom.ts";
import { postToPanel } from "../panel.ts";
import { findTarget, keepingPointer } from "./find-target.ts";
import { Overlay } from "./overlay.ts";

const maxTextLength = 200;

function describeUse(element: HTMLElement, id: string) {
  const uses = findAllByAttribute(idAttribute, id);
  const text = readText(element) || element.getAttribute("alt") || "";
  return {
    text: text.slice(0, maxTextLength).toWellFormed(),
    number: uses.indexOf(element) + 1,
    count: uses.length,
  };
}

/** As the code has it; `innerText` would follow the styles, which may ask for capitals. */
function readText(element: HTMLElement): string {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const texts: string[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode.nodeValue ?? "");
  return texts.join(" ").replaceAll(/\s+/g, " ").trim();
}

/** A map or a player would keep the pointer to itself, and many a disabled button lets it through. */
const pickingCss = `
  ${keepingPointer} { pointer-events: none !important }
  :disabled { pointer-events: auto !important }
`;

/** What is selected in the page, and what the pointer would select. */
export class ComponentSelector {
  readonly #selected = new Map<HTMLElement, Overlay>();
  /** The selection that was clicked last; the visual editor follows it. */
  #highlighted: HTMLElement | null = null;
  #hovered: HTMLElement | null = null;
  #hoverOverlay: Overlay | null = null;
  #isPicking = false;
  readonly #pickingStyle = Object.assign(document.createElement("style"), {
    textContent: pickingCss,
  });
  /** The box of the component below which the panel shows the visual editor's toolbar. */
  editorAnchor: ComponentBox | null = null;

  setPicking(isPicking: boolean): void {
    this.#isPicking = isPicking;
    if (isPicking) document.head.append(this.#pickingStyle);
    else this.#pickingStyle.remove();
    this.hover(null);
  }

  onMouseMove(event: MouseEvent): void {
    const element = this.#isMouseOverToolbar(event) ? null : findTarget(event);
    if (element !== this.#hovered) this.hover(element);
  }

  hover(element: HTMLElement | null): void {
    this.#hovered = element;
    for (const [selected, overlay] of this.#selected)
      overlay.showLabel(selected === element && selected !== this.#highlighted);
    this.#hoverOverlay?.remove();
    const isPickable = element && this.#isPicking && !this.#selected.has(element);
    this.#hoverOverlay = isPickable ? new Overlay(element, "hover") : null;
    // A label can add a scroll bar and so move the page.
    if (this.#selected.size > 0) requestAnimationFrame(() => this.reposition());
  }

  /** While picking, the app learns nothing of a click on a tagged element: a menu opens at its start. */
  onPress(event: MouseEvent): void {
    const element = this.#isPicking ? findTarget(event) : null;
    if (!element || !(event.target instanceof Element)) return;
    event.stopImmediatePropagation();
    // The browser opens its list at the start of a click.
    if (event.type === "mousedown" && event.target.matches("select")) event.preventDefault();
    // A disabled button gets no click.
    const isDisabled = event.target.closest(":disabled:not(fieldset)") !== null;
    if (event.type === "pointerup" && event.button === 0 && event.isTrusted && isDisabled)
      this.#pick(element);
  }

  onClick(event: MouseEvent): void {
    // The page's own clicks pick nothing.
    const element = this.#isPicking && event.isTrusted ? findTarget(event) : null;
    if (!element) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    this.#pick(element);
  }

  #pick(element: HTMLElement): void {
    const componentId = element.getAttribute(idAttribute) ?? "";
    if (element !== this.#highlighted) this.#select(element, componentId);
    else if (!element.isContentEditable) {
      this.removeById(componentId);
      postToPanel({ type: "velkrin-studio-component-deselected", componentId });
    }
    this.hover(element);
  }

  /** Removes the boxes of all instances of a component. */
  removeById(componentId: string): void {
    for (const element of this.#selected.keys())
      if (element.getAttribute(idAttribute) === componentId) this.#remove(element);
  }

  /** Replaces all boxes with one on the first instance of each component. */
  restore(componentIds: readonly string[]): void {
    for (const element of this.#selected.keys()) this.#remove(element);
    for (const id of new Set(componentIds)) {
      const element = findByAttribute(idAttribute, id);
      if (element) this.#selected.set(element, new Overlay(element, "selected"));
    }
    this.hover(null);
  }

  reposition(): void {
    for (const overlay of this.#selected.values()) overlay.reposition();
    this.#hoverOverlay?.reposition();
    if (!this.#highlighted) return;
    const coordinates = this.#highlighted.isConnected ? viewportBox(this.#highlighted) : null;
    postToPanel({ type: "velkrin-studio-component-coordinates-updated", coordinates });
  }

  #select(element: HTMLElement, id: string): void {
    this.#highlighted = element;
    if (!this.#selected.has(element)) this.#selected.set(element, new Overlay(element, "selected"));
    for (const [selected, overlay] of this.#selected)
      overlay.setLook(selected === element ? "highlighted" : "selected");
    const runtimeId =
      element.getAttribute(runtimeIdAttribute) ??
      `velkrinStudio-${Date.now()}-${Math.random().toString(36).slice(2, 11)}`;
    element.setAttribute(runtimeIdAttribute, runtimeId);
    postToPanel({
      type: "velkrin-studio-component-selected",
      component: {
        id,
        name: element.getAttribute(nameAttribute) || undefined,
        runtimeId,
        ...describeUse(element, id),
      },
      coordinates: viewportBox(element),
    });
  }

  #remove(element: HTMLElement): void {
    this.#selected.get(element)?.remove();
    this.#selected.delete(element);
    if (this.#highlighted !== element) return;
    this.#highlighted = null;
    this.editorAnchor = null;
  }

  /** On its way to the toolbar, the pointer should not light up what it crosses. */
  #isMouseOverToolbar({ clientX, clientY }: MouseEvent): boolean {
    if (!this.editorAnchor) return false;
    const { top, left, width, height } = this.editorAnchor;
    const [x, y] = [clientX - left, clientY - (top + height + 4)];
    return x >= 0 && x <= (width || 400) && y >= 0 && y <= 60;
  }
}
