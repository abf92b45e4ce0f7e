/// <reference lib="dom" />
// What the host does in the page of an embedded view. It is sent along with each call.
import type { PageActions } from "../shared/embedded-view.ts";
import {
  contentOf,
  elementIndexOverlayScript,
  filledFields,
  findMappedElement,
  labelOfMapped,
  nameOfFrame,
  namesOfClosedFrames,
  placeOfFrame,
  reachableRoots,
  removeBadges,
} from "./element-map.ts";
import { findUnseenWords } from "./unseen-words.ts";

const longestText = 50_000;

function fail(message: string): never {
  throw new Error(message);
}

const requireElement = (index: number) =>
  findMappedElement(index) ??
  fail(`No mapped element at index ${index}; call browser_read_page again.`);

function scrollTarget(index: number | null): Element {
  if (index === null) return document.scrollingElement ?? document.documentElement;
  return (
    findMappedElement(index) ??
    fail("No mapped element at the requested index. Call browser_read_page again.")
  );
}

function requireDropdown(index: number): HTMLSelectElement {
  const element = findMappedElement(index);
  // Not by its class: a frame has classes of its own.
  return element?.localName === "select"
    ? (element as HTMLSelectElement)
    : fail("Mapped element is not a native dropdown.");
}

/**
 * A click on one of these only changes a form. Whatever else there is may send something: a switch is saved at
 * once, as one that makes something public, and a time that nobody can write is booked.
 */
const sendsNothing =
  "select, summary, textarea, input:not([type=submit], [type=image], [type=button], [type=reset], [role=switch], [readonly])";

/** A link whose address can be opened without the scripts that may wait for a click. */
const plainLink = "a[href]:not([href^='#'], [role=button])";

/** Whether a component of the page has put something else to press into this. */
const holdsControl = (element: Element): boolean =>
  Array.from(element.querySelectorAll("*")).some(({ shadowRoot }) =>
    shadowRoot?.querySelector("a, button, [role], [tabindex]"),
  );

const sendsForm = "button:not([type=button], [type=reset]), [type=submit], [type=image]";

const chosenIn = (select: HTMLSelectElement) =>
  Array.from(select.selectedOptions, ({ value }) => value).join("\n");

/** Whether somebody has ticked or chosen something else than the page offers, which is what a copy of a dropdown has. */
function isChosen(field: Element): boolean {
  const { checked, defaultChecked } = field as HTMLInputElement;
  return field.localName === "select"
    ? chosenIn(field as HTMLSelectElement) !== chosenIn(field.cloneNode(true) as HTMLSelectElement)
    : checked !== defaultChecked;
}

/** What a search asks for by its form, without the scripts that may wait for its button. */
function addressOfSearch(element: HTMLElement | null, searchForm: string): string | undefined {
  const { form } = (element ?? {}) as HTMLInputElement;
  if (!form?.matches(searchForm) || element?.matches("[formaction], [formmethod]"))
    return undefined;
  const button = element?.matches(sendsForm) ? element : null;
  // A second one does something with what is found, such as delete it.
  if (button && button !== form.querySelector(sendsForm)) return undefined;
  // Lists have one form to search and to delete what is ticked, and either button sends all of it.
  if (Array.from(form.elements).some(isChosen)) return undefined;
  const url = new URL(form.getAttribute("action") ?? "", form.baseURI);
  url.search = "";
  for (const [name, value] of new FormData(form, button))
    if (typeof value === "string") url.searchParams.append(name, value);
  return url.href;
}

/** What a press may reach of another site: its frame, or the page that a form asks for there. */
function findOtherSite(element: HTMLElement, isFocus: boolean): string | undefined {
  const parts = isFocus ? [element] : [element, ...element.querySelectorAll("iframe, frame")];
  const frame = parts.find((part) => "contentWindow" in part && !contentOf(part));
  if (frame) return nameOfFrame(frame);
  const { form } = element as HTMLInputElement;
  if (!form || form.matches("[method=post i]")) return undefined;
  const action = URL.parse(form.getAttribute("action") ?? "", form.baseURI);
  return action?.origin === location.origin ? undefined : action?.host;
}

const withoutText =
  "button, li, select, :disabled, :read-only:is(input, textarea), input:is([type=checkbox], [type=radio], [type=file], [type=submit], [type=button], [type=reset], [type=image])";

const takesText = (element: HTMLElement): boolean =>
  element.isContentEditable || ("value" in element && !element.matches(withoutText));

/** The focus itself, which may be in a component or a frame of the page. */
function findFocus(): HTMLElement | null {
  let element = document.activeElement;
  for (;;) {
    const root = element?.shadowRoot ?? (element as HTMLIFrameElement | null)?.contentDocument;
    if (!root?.activeElement) return element as HTMLElement | null;
    element = root.activeElement;
  }
}

function announceChange(element: Element): void {
  for (const type of ["input", "change"]) element.dispatchEvent(new Event(type, { bubbles: true }));
}

function fill(element: HTMLElement, text: string): void {
  element.focus();
  // An editor has no value, and announces the change itself.
  if (element.isContentEditable) {
    const { ownerDocument } = element;
    ownerDocument.getSelection()?.selectAllChildren(element);
    ownerDocument.execCommand("insertText", false, text);
    return;
  }
  // By the setter of its class: frameworks put their own on the element, and would see no change.
  Reflect.set(Object.getPrototypeOf(element) as object, "value", text, element);
  announceChange(element);
}

function click(element: Element | null): void {
  if (element instanceof HTMLElement) element.click();
  else element?.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true }));
}

const isRendered = (element: Element) =>
  element.checkVisibility() || getComputedStyle(element).display === "contents";

/** The innermost one: every ancestor holds the text too, up to the wrapper of the whole page. */
function findText(parent: ParentNode, text: string): Element | null {
  for (const child of parent.children) {
    if (!child.textContent.toLowerCase().includes(text) || !isRendered(child)) continue;
    const shown = child instanceof HTMLElement ? child.innerText : child.textContent;
    const found = findText(child, text) ?? (shown.toLowerCase().includes(text) ? child : null);
    if (found) return found;
  }
  return null;
}

function textOf(root: Document | ShadowRoot): string {
  const parts = "body" in root ? [root.body] : [...root.children];
  const unmark = markLooks(root);
  const texts = parts.map((part) =>
    part && "innerText" in part && part.localName !== "style" ? part.innerText : "",
  );
  unmark();
  return texts.join("\n").trim();
}

const fontSizeOf = (node: Node) =>
  Number.parseFloat(
    getComputedStyle(node instanceof Element ? node : node.parentElement!).fontSize,
  );

/** The cents of "19⁹⁹", or the note at a price. */
function isRaisedFigure(element: Element): boolean {
  const { firstChild, previousSibling: before } = element;
  if (!before || firstChild?.nodeName !== "#text" || !/^\d/.test(firstChild.nodeValue ?? ""))
    return false;
  return /\d$/.test(before.textContent ?? "") && fontSizeOf(element) < fontSizeOf(before);
}

/**
 * Writes into the page, for as long as its text is read, what only the looks say: that a price or a date counts
 * no more, that 1999 is 19.99, and that nobody sees some words.
 */
function markLooks(root: Document | ShadowRoot): () => void {
  const isUnseen = findUnseenWords(root);
  const marks = [...root.querySelectorAll<HTMLElement>("*")].flatMap((element) => {
    if (element.isContentEditable) return [];
    const { textDecorationLine } = getComputedStyle(element);
    if (textDecorationLine.includes("line-through") && element.textContent.trim())
      return { element, before: "~~", after: "~~" };
    if (isUnseen(element)) return { element, before: "[hidden: ", after: "]" };
    return isRaisedFigure(element) ? { element, before: "^", after: "" } : [];
  });
  const texts = marks.flatMap(({ element, before, after }) => {
    const added = [new Text(before), new Text(after)];
    element.prepend(added[0]!);
    element.append(added[1]!);
    return added;
  });
  return () => texts.forEach((text) => text.remove());
}

function describeElement(element: Element): string {
  const text = "innerText" in element ? String(element.innerText).trim().slice(0, 40) : "";
  return `<${element.localName}>${text && ` "${text}"`}`;
}

const actions: PageActions = {
  afterQueuedTasks() {
    // A timer would take a second in a hidden page.
    const { port1, port2 } = new MessageChannel();
    return new Promise((resolve) => {
      port1.addEventListener("message", () => resolve());
      port1.start();
      port2.postMessage(null);
    });
  },
  clickSelector: (selector) => click(document.querySelector(selector)),
  fillSelector: (selector, value) =>
    fill(document.querySelector<HTMLElement>(selector) ?? fail("Element not found"), value),
  mapElements: () => ({
    url: location.href,
    title: document.title,
    elements: elementIndexOverlayScript(),
    leftOut: namesOfClosedFrames(),
  }),
  readText: () => ({
    url: location.href,
    title: document.title,
    text: reachableRoots()
      .map(textOf)
      .filter(Boolean)
      .join("\n\n")
      .slice(0, longestText)
      .toWellFormed(),
    leftOut: namesOfClosedFrames(),
  }),
  removeBadges,
  locate(index) {
    const element = requireElement(index);
    if (element.matches(":disabled")) fail(`Element ${index} is disabled.`);
    // A dropdown's list would open in the user's window, where the agent sees nothing of it.
    if (element.matches("select:not([multiple])"))
      fail(`Element ${index} is a dropdown. Choose with select_dropdown_option.`);
    element.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
    // A link may run over several lines, with nothing of it in their middle.
    const { left, top, width, height } = element.getClientRects()[0] ?? new DOMRect();
    const [x, y] = [left + width / 2, top + height / 2];
    const hit = (element.getRootNode() as Document).elementFromPoint(x, y);
    const labels = Array.from((element as HTMLInputElement).labels ?? []);
    const isReached =
      [element, ...labels].some((own) => own.contains(hit)) || hit?.contains(element);
    if (!isReached)
      fail(
        hit
          ? `Element ${index} is covered by ${describeElement(hit)}. Deal with that first.`
          : `Element ${index} is outside of the visible page.`,
      );
    const frame = placeOfFrame(element);
    return { x: frame.x + x, y: frame.y + y };
  },
  describePress(index, { isOwn, isText, isMove, isEnter, saved, searchForm }) {
    const element = index === null ? findFocus() : requireElement(index);
    const otherSite = element && findOtherSite(element, index === null);
    if (isOwn && !otherSite) return null;
    if (isEnter || (index !== null && element?.matches(sendsForm))) {
      const opens = addressOfSearch(element, searchForm);
      if (opens && /^https?:/.test(opens)) return { opens };
    }
    if (isText && element && takesText(element) && !element.matches(saved)) return null;
    if (isMove && !element?.matches(saved)) return null;
    const isFree =
      element?.matches(sendsNothing) && !element.matches(saved) && !holdsControl(element);
    if (index !== null && isFree) return null;
    if (index !== null && element?.matches(plainLink)) {
      const { href } = element as HTMLAnchorElement;
      if (/^https?:/.test(href)) return { opens: href };
    }
    return {
      page: location.href,
      // Without a focus it is the whole page.
      element:
        element && element !== document.body
          ? [element.localName, labelOfMapped(element), otherSite].filter(Boolean).join(" ")
          : "",
      fields: filledFields(),
    };
  },
  input(index, text) {
    const element = requireElement(index);
    if (!takesText(element))
      fail(`Element ${index} is a <${element.localName}>, and takes no text.`);
    fill(element, text);
    if (text && "value" in element && element.value === "")
      fail(`Element ${index} does not take "${text}". A date is written as 2026-12-31.`);
  },
  scrollToPercent(index, percent) {
    const target = scrollTarget(index);
    target.scrollTo({ top: (target.scrollHeight * percent) / 100, behavior: "instant" });
  },
  scrollByPage(index, direction) {
    const target = scrollTarget(index);
    target.scrollBy({ top: target.clientHeight * direction, behavior: "instant" });
  },
  scrollToText(text) {
    const element = reachableRoots()
      .map((root) => findText("body" in root ? root.body : root, text.toLowerCase()))
      .find((found) => found !== null);
    element?.scrollIntoView({ block: "center", behavior: "instant" });
    return element?.localName ?? null;
  },
  dropdownOptions: (index) =>
    Array.from(requireDropdown(index).options, ({ text, value, selected }) => ({
      text,
      value,
      selected,
    })),
  selectOption(index, wanted) {
    const select = requireDropdown(index);
    const option =
      [...select.options].find(({ text, value }) => text === wanted || value === wanted) ??
      fail("Dropdown option was not found.");
    select.selectedIndex = option.index;
    announceChange(select);
    return { selected: option.text, value: option.value };
  },
};

export default actions;
