/// <reference lib="dom" />
// What the host does in the page of an embedded view. It is sent along with each call.
import type { PageActions, Gesture } from "../shared/embedded-view.ts";
import { isGuardedAddress } from "../shared/guarded-address.ts";
import {
  contentOf,
  cutText,
  elementIndexOverlayScript,
  filledFields,
  findMappedElement,
  labelOfMapped,
  nameOfFrame,
  namesOfClosedFrames,
  placeOfFrame,
  reachableRoots,
  removeBadges,
  textAround,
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
const field =
  "select, summary:not([onclick]), textarea, input:not([type=submit i], [type=image i], [type=button i], [type=reset i], [role=switch], [readonly])";

const changedByClick = "[type=checkbox i], [type=radio i], [type=range i]";

/** Where the focus is, keys such as End choose something else in one of these. */
const changedByMove =
  "select, [type=radio i], [type=range i], [role=radio], [role=listbox], [aria-valuenow]";

/** A link whose address can be opened without the scripts that may wait for a click. */
const plainLink = "a[href]:not([href^='#'], [role=button])";

/** Whether a link does something, such as to delete a comment: its site asks before, or names another method than GET. */
const isGuarded = (link: HTMLAnchorElement, session: string): boolean =>
  isGuardedAddress(link.href, session) ||
  Array.from(link.attributes).some(
    ({ name, value }) =>
      /confirm|method|return \w+\(/i.test(name === "onclick" ? value : name) ||
      // By these, scripts find the links for which they ask.
      (/^(class$|data-)/.test(name) && /confirm/i.test(value)),
  );

const sendsForm = "button:not([type=button i], [type=reset i]), [type=submit i], [type=image i]";

/** By such a form the page only asks for another one. One that leads to no other waits for a script. */
const getForm =
  "form:is([method=get i], [action]:not([method])):not([action=''], [action^='#'], [action^='javascript:' i])";

/**
 * Whether a script may send a field as soon as it is changed: no page tells what its scripts listen for. Most texts wait
 * for a button, also where there is no form. What is chosen does so in a form that shows one: a hidden one is for those
 * without scripts.
 */
function isSentAtOnce(element: HTMLElement): boolean {
  if (element.closest(getForm)) return false;
  if (element.closest("[onchange]")) return true;
  if (takesText(element)) return false;
  const form = element.closest("form");
  const buttons = [...(form?.querySelectorAll(`${sendsForm}, [type=button i]`) ?? [])];
  return (
    element.matches("[onclick]") ||
    !buttons.some((button) => button.matches(sendsForm)) ||
    !buttons.some((button) => button.checkVisibility())
  );
}

/** Whether there is something else to press in a heading that unfolds a part of the page. */
const holdsControl = (part: Element | ShadowRoot): boolean =>
  part.querySelector("a, button, input, [role], [tabindex]") !== null ||
  Array.from(part.querySelectorAll("*")).some(
    ({ shadowRoot }) => shadowRoot && holdsControl(shadowRoot),
  );

/** Whether a click on a field may press a button, which lies around it or in its label. */
function sharesButton(element: HTMLElement): boolean {
  const labels = Array.from((element as HTMLInputElement).labels ?? []);
  return (
    Boolean(element.parentElement?.closest("a, button, [role=button]")) ||
    labels.some((label) => label.querySelector("button, [role=button]") !== null)
  );
}

/**
 * Tabs that lead to no part of the page are a choice, as between "Going" and "Not going". Of some only the open one has
 * its part yet.
 */
const hasPart = (tab: Element): boolean =>
  [tab, ...(tab.closest("[role=tablist]")?.querySelectorAll("[role=tab]") ?? [])].some(
    ({ ariaControlsElements }) => ariaControlsElements?.length,
  );

/** Whether a click only shows another part of the page, as a tab does, or a button that tells whether it is unfolded. */
const onlyShows = (element: HTMLElement): boolean =>
  element.matches(
    `:is([role=tab], [aria-expanded]):not(${plainLink}, input, [aria-pressed], form :is(${sendsForm}))`,
  ) &&
  (element.matches("[aria-expanded]") || hasPart(element)) &&
  !sharesButton(element) &&
  !holdsControl(element);

/** Whether a gesture only fills in a form, or nothing. */
function isHarmless(element: HTMLElement, gesture: Gesture, mayFill: boolean): boolean {
  const waits = mayFill && !isSentAtOnce(element);
  if (gesture === "click") {
    // Old booking pages have times to choose in fields.
    if (element.closest("[onclick]")) return false;
    // There, a click only brings the focus.
    if (mayFill && takesText(element) && !element.parentElement?.isContentEditable) return true;
    return (
      element.matches(field) &&
      !sharesButton(element) &&
      !holdsControl(element) &&
      (waits || !element.matches(changedByClick))
    );
  }
  if (gesture === "move") return mayFill && (waits || !element.matches(changedByMove));
  return waits && (gesture === "write" ? takesText(element) : gesture === "choose");
}

const searchField =
  ":is(input:not([type]), [type=text i], [type=search i]):is([type=search i], [role=search] *, search *, [name=q], [name=s], [name=search])";

/**
 * What a search asks for, without the scripts that may wait for its button. A search is a form that asks by GET for
 * words in its only field, with one button at most. Any other may order, write to somebody or delete what is ticked.
 */
function addressOfSearch(element: HTMLElement, gesture: Gesture): string | undefined {
  const { form } = element as HTMLInputElement;
  if (!form?.matches(getForm) || element.matches("[formaction], [formmethod]")) return undefined;
  const unsent = "fieldset, output, [type=hidden i], [type=button i], [type=reset i]";
  const parts = [...form.elements, ...form.querySelectorAll("[type=image i]")];
  const { buttons = [], fields = [] } = Object.groupBy(
    parts.filter((part) => !part.matches(unsent)),
    (part) => (part.matches(sendsForm) ? "buttons" : "fields"),
  );
  const [text, button] = [fields[0], buttons[0]];
  if (fields.length !== 1 || buttons.length > 1 || !text?.matches(searchField)) return undefined;
  // A number may be how many are ordered.
  if (!/\p{L}/u.test((text as HTMLInputElement).value)) return undefined;
  if (element !== (gesture === "click" ? button : text)) return undefined;
  const url = new URL(form.getAttribute("action") ?? "", form.baseURI);
  url.search = "";
  for (const [name, value] of new FormData(form, button as HTMLElement))
    if (typeof value === "string") url.searchParams.append(name, value);
  return url.href;
}

/** What a press may reach of another site: its frame, or the page that a form asks for there. */
function findOtherSite(element: HTMLElement, isFocus: boolean): string | undefined {
  const parts = isFocus ? [element] : [element, ...element.querySelectorAll("iframe, frame")];
  const frame = parts.find((part) => "contentWindow" in part && !contentOf(part));
  if (frame) return nameOfFrame(frame);
  const { form } = element as HTMLInputElement;
  if (!form) return undefined;
  const address = element.getAttribute("formaction") ?? form.getAttribute("action") ?? "";
  const action = URL.parse(address, form.baseURI);
  return action?.origin === location.origin ? undefined : action?.host;
}

const withoutText =
  "button, select, :disabled, :read-only:is(input, textarea), input:is([type=checkbox i], [type=radio i], [type=file i], [type=submit i], [type=button i], [type=reset i], [type=image i])";

/** A button or a box lies in an editor at times, and takes no text there either. */
const takesText = (element: HTMLElement): boolean =>
  element.matches("button, input, select, textarea")
    ? !element.matches(withoutText)
    : element.isContentEditable;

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
    text: cutText(reachableRoots().map(textOf).filter(Boolean).join("\n\n"), longestText),
    leftOut: namesOfClosedFrames(),
  }),
  removeBadges,
  forgetForm: () => history.replaceState(history.state, "", location.href),
  locate(index) {
    const element = requireElement(index);
    if (element.matches(":disabled")) fail(`Element ${index} is disabled.`);
    // A dropdown's list would open in the user's window, where the agent sees nothing of it.
    if (element.matches("select"))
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
    const control = hit?.closest("a, button, input, [role=button]");
    const isInside = control && control !== element && element.contains(control);
    return {
      place: { x: frame.x + x, y: frame.y + y },
      control: isInside ? describeElement(control) : "",
    };
  },
  describePress(index, { isOwn, gesture, mayFill, isPressed = false }) {
    const element = index === null ? findFocus() : requireElement(index);
    const otherSite = element && findOtherSite(element, index === null);
    if (isOwn && !otherSite) return null;
    const isPress = gesture === "click" || gesture === "enter";
    const search = element && isPress && addressOfSearch(element, gesture);
    const session = isPressed ? "" : (element?.ownerDocument.URL ?? "");
    if (search && /^https?:/.test(search) && !isGuardedAddress(search, session))
      return { opens: search };
    if (element && isHarmless(element, gesture, mayFill)) {
      if (!mayFill || gesture !== "click") return null;
      return { fillsIn: element.matches(changedByClick) ? "choice" : "focus" };
    }
    if (gesture === "click" && element && onlyShows(element)) return null;
    if (index !== null && element?.matches(plainLink)) {
      const link = element as HTMLAnchorElement;
      if (/^https?:/.test(link.href) && !isGuarded(link, session)) return { opens: link.href };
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
  textAround: (index) => textAround(index === null ? findFocus() : requireElement(index)),
  clickField(index) {
    const element = requireElement(index);
    element.focus();
    const isText = takesText(element);
    if (!isText) element.click();
    // As after a click beside the text: what is typed next goes on from there.
    else element.ownerDocument.getSelection()?.modify("move", "forward", "documentboundary");
    return isText;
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
    // Where several can be chosen, the others stay.
    option.selected = true;
    announceChange(select);
    return { selected: option.text, value: option.value };
  },
};

export default actions;
