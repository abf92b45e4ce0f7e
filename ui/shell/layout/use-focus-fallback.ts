import { useEffect } from "react";
import { findComposer, typeOn } from "#ui/base/main-content.ts";

/**
 * Keeps the focus from falling to the body. When the focused control is removed or becomes inert, a
 * row gives it to the row that stands in its place, and everything else to the composer, where the
 * user goes on; on a page without one it moves to what is around. A control that was disabled
 * meanwhile gets it back. Screens that know a better place move the focus themselves, and are left
 * alone.
 */
export function useFocusFallback(): void {
  useEffect(() => {
    let frame = 0;
    let path: Node[] = [];
    let isPointer = false;

    const observer = new MutationObserver((records) => {
      const removal = records.findLast(({ removedNodes }) =>
        [...removedNodes].some((node) => path.includes(node)),
      );
      if (!removal && records.every(({ type }) => type === "childList")) return;
      const [control, ...ancestors] = path;
      const isDisabled = control instanceof Element && control.matches(":disabled");
      const isRow = path.some((node) => node instanceof Element && node.matches(rows));
      const neighbours = [removal?.nextSibling, removal?.previousSibling].filter(
        (node) => !(node instanceof Element && node.matches(":disabled")),
      );
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => {
        // The browser takes the focus from an inert control only after this frame's callbacks.
        const { activeElement, body } = document;
        const isUseless =
          activeElement?.closest("[inert]") || (isPointer && activeElement?.matches(":disabled"));
        if (activeElement !== body && !isUseless) return;
        const composer = isPointer || !(isRow || isDisabled) ? findFreeComposer() : null;
        if (composer) typeOn();
        // Who uses the mouse would only wonder at a frame around some other control.
        if (composer || isPointer) return;
        const place =
          [control, ...neighbours, ...ancestors].find(isInPage) ?? document.querySelector("main");
        if (place) focusAnyElement(place);
      });
    });

    const stop = () => {
      observer.disconnect();
      cancelAnimationFrame(frame);
    };
    const follow = (event: FocusEvent) => {
      stop();
      if (!(event.target instanceof Element)) return;
      isPointer = !event.target.matches(":focus-visible");
      // Only the ancestors are watched: a subtree observer would run for every streamed word.
      path = event.composedPath().filter((node) => node instanceof Element);
      for (const ancestor of path.slice(1))
        observer.observe(ancestor, { childList: true, attributeFilter: ["inert"] });
      observer.observe(event.target, { attributeFilter: ["disabled"] });
    };

    addEventListener("focusin", follow);
    addEventListener("pointerdown", stop, true);
    return () => {
      stop();
      removeEventListener("focusin", follow);
      removeEventListener("pointerdown", stop, true);
    };
  }, []);
}

const rows = "li, tr, [role=row], [role=option], [role=treeitem]";

/** Null on pages without one, and while a dialog or menu is open over it. */
function findFreeComposer(): HTMLElement | null {
  if (document.querySelector("[role$=dialog], [role=menu], [role=listbox]")) return null;
  const composer = findComposer();
  return isInPage(composer) ? composer : null;
}

/** False for what is gone, hidden or inert, and for the layers that hold dialogs and menus. */
const isInPage = (node: Node | null | undefined): node is HTMLElement =>
  node instanceof HTMLElement &&
  node.checkVisibility() &&
  node.closest("[inert]") === null &&
  node.closest("header, aside, main, [role$=dialog]") !== null;

/** An element that is no control can hold the focus until it leaves; Tab goes on from there. */
function focusAnyElement(element: HTMLElement): void {
  if (element.tabIndex < 0 && !element.hasAttribute("tabindex")) {
    element.tabIndex = -1;
    element.toggleAttribute("data-holds-focus");
    const restore = () => {
      element.removeAttribute("tabindex");
      element.removeAttribute("data-holds-focus");
    };
    element.addEventListener("blur", restore, { once: true });
  }
  element.focus({ preventScroll: true });
}
