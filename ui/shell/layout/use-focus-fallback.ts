import { useEffect } from "react";
import { isInComposerArea, typeOn } from "#ui/base/main-content.ts";

/**
 * When the focused control goes, the user goes on where it was: in a chat at the message field, and
 * elsewhere, if he uses the keyboard, at the row in its place or at what is around.
 */
export function useFocusFallback(): void {
  useEffect(() => {
    const end = new AbortController();
    /** Of the control in the page that was focused last: it may have opened a dialog and gone since. */
    let lastPlaces: Element[] = [];
    let isPointer = false;
    const onFocusIn = ({ target }: FocusEvent) => {
      if (!(target instanceof Element)) return;
      isPointer = !target.matches(":focus-visible");
      if (target.closest(page)) lastPlaces = placesOf(target);
    };
    const onFocusOut = ({ target, relatedTarget }: FocusEvent) => {
      if (relatedTarget || !(target instanceof HTMLElement)) return;
      const places = [...placesOf(target), ...lastPlaces];
      requestAnimationFrame(() => {
        if (end.signal.aborted || document.activeElement !== document.body) return;
        if (target.matches(":disabled")) giveBackWhenEnabled(target);
        // A control that is still there was left on purpose, by a click beside it.
        if (isInPage(target)) return;
        const place = places.find(isInPage);
        if (place && isInComposerArea(place)) typeOn();
        // Who uses the mouse would only wonder at a frame around some other control.
        else if (!isPointer) focusPlace(place ?? document.querySelector("main"));
      });
    };
    addEventListener("focusin", onFocusIn, end);
    addEventListener("focusout", onFocusOut, end);
    return () => end.abort();
  }, []);
}

/** A field that is disabled while it is saved loses the focus; our buttons don't. */
function giveBackWhenEnabled(field: HTMLElement): void {
  const observer = new MutationObserver(() => {
    observer.disconnect();
    if (document.activeElement === document.body) field.focus({ preventScroll: true });
  });
  observer.observe(field, { attributeFilter: ["disabled"] });
}

const page = "header, aside, main";

/** The rows beside the one that holds the element, and all that is around it. */
function placesOf(element: Element): Element[] {
  const row = element.closest("li, tr, [role=row], [role=option], [role=treeitem]");
  const places = [row?.nextElementSibling, row?.previousElementSibling];
  for (let at = element.parentElement; at; at = at.parentElement) places.push(at);
  return places.filter((place) => place instanceof Element);
}

/** False for what is gone, hidden or inert, and for the layers that hold dialogs and menus. */
const isInPage = (element: Element): boolean =>
  element.checkVisibility() &&
  element.closest("[inert]") === null &&
  element.closest(`${page}, [role$=dialog]`) !== null;

/** An element that is no control can hold the focus until it leaves; Tab goes on from there. */
function focusPlace(element: Element | null): void {
  if (!(element instanceof HTMLElement)) return;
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
