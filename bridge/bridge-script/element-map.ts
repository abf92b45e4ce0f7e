/// <reference lib="dom" />
import type { ReadElement, ViewPoint } from "../shared/embedded-view.ts";

const indexAttribute = "data-morvint-index";
const badgeAttribute = "data-morvint-overlay";
const interactive =
  "a, button, input, textarea, select, summary, [role=button], [role=link], [role=textbox], [role=checkbox], [role=radio], [role=switch], [role=option], [role^=menuitem], [role=tab], [tabindex], [contenteditable]:not([contenteditable=false])";
// With the page, when that scrolls.
const badgeStyle =
  "position:absolute;z-index:2147483647;pointer-events:none;padding:1px 3px;border-radius:3px;background:#17181b;color:#fff;font:10px/12px monospace";
const longestLabel = 120;
/** Whoever adds to a text writes the field anew, and would lose what he has not read. */
const longestValue = 4_000;
/** What holds more text, and more buttons and links, is no row but a section of the page. */
const longestRow = 200;
const mostInRow = 10;
const longestAround = 400;

type Root = Document | ShadowRoot;

/** Whoever does not know that there is more would take the beginning for all of it. */
export const cutText = (text: string, most: number): string =>
  (text.length > most
    ? `${text.slice(0, most)} … (${text.length - most} more characters)`
    : text
  ).toWellFormed();

/** Two offers that can be pressed may differ at their ends only, by the price. */
const withEnd = (text: string): string =>
  (text.length > longestLabel
    ? `${text.slice(0, longestLabel / 2)} … ${text.slice(-longestLabel / 2)}`
    : text
  ).toWellFormed();

export const contentOf = (element: Element) =>
  element.matches("iframe, frame") ? (element as HTMLIFrameElement).contentDocument : null;

/** The document, with the frames and shadow trees in it that its scripts can reach. */
export function reachableRoots(root: Root = document): Root[] {
  const inner = Array.from(root.querySelectorAll("*"), (element) => {
    const content = element.shadowRoot ?? contentOf(element);
    return content ? reachableRoots(content) : [];
  });
  return [root, ...inner.flat()];
}

/** The sites of the visible frames that are out of reach. */
export function namesOfClosedFrames(): string[] {
  const frames = reachableRoots().flatMap((root) => [
    ...root.querySelectorAll<HTMLIFrameElement>("iframe, frame"),
  ]);
  const closed = frames.filter((frame) => !contentOf(frame) && frame.checkVisibility());
  return [...new Set(closed.map(nameOfFrame))];
}

export const nameOfFrame = (frame: Element): string =>
  URL.parse((frame as HTMLIFrameElement).src)?.host || "a closed frame";

export function findMappedElement(index: number): HTMLElement | undefined {
  return reachableRoots()
    .map((root) => root.querySelector<HTMLElement>(`[${indexAttribute}="${index}"]`))
    .find((element) => element !== null);
}

/** Where the frame of an element is in the page. */
export function placeOfFrame(element: Element): ViewPoint {
  let place = { x: 0, y: 0 };
  let frame = element.ownerDocument.defaultView?.frameElement;
  while (frame) {
    const { left, top } = frame.getBoundingClientRect();
    place = { x: place.x + left + frame.clientLeft, y: place.y + top + frame.clientTop };
    frame = frame.ownerDocument.defaultView?.frameElement;
  }
  return place;
}

export function removeBadges(): void {
  for (const root of reachableRoots())
    for (const badge of root.querySelectorAll(`[${badgeAttribute}]`)) badge.remove();
}

/** Numbers the visible interactive elements, and shows each number on the page. */
export function elementIndexOverlayScript(): ReadElement[] {
  removeBadges();
  const roots = reachableRoots();
  // An element that has been hidden since would keep a number that now belongs to another.
  for (const root of roots)
    for (const element of root.querySelectorAll(`[${indexAttribute}]`))
      element.removeAttribute(indexAttribute);

  // Everything is measured before anything changes, so that the page is laid out once.
  const visible = roots
    .flatMap((root) => [...root.querySelectorAll<HTMLElement>(interactive)])
    .map((element) => ({ element, box: element.getBoundingClientRect() }))
    .filter(({ box }) => box.width > 0 && box.height > 0)
    .filter(({ element }) => element.checkVisibility({ visibilityProperty: true }));
  const labels = labelAll(
    visible.map(({ element }) => element),
    longestValue,
  );
  const found = visible.map((entry) => ({
    ...entry,
    text: labels.get(entry.element) ?? "",
    ...placeInDocument(entry),
    isInView: reachesView(entry),
    field: fieldOf(entry.element, labels.get(entry.element)),
  }));

  return found.map(({ element, text, left, top, isInView, field }, index) => {
    element.setAttribute(indexAttribute, String(index));
    const badge = document.createElement("span");
    badge.setAttribute(badgeAttribute, "true");
    badge.textContent = `[${index}]`;
    badge.style.cssText = `${badgeStyle};left:${left}px;top:${top}px`;
    element.ownerDocument.documentElement.append(badge);
    return { index, tag: element.localName, text, isInView, field };
  });
}

/** The label, of a field without what it holds. */
function fieldOf(element: HTMLElement, label = ""): string {
  if (!holdsValue(element)) return label;
  const [surroundings = ""] = element.isContentEditable ? [] : (/ \(in: .*\)$/.exec(label) ?? []);
  return nameOf(element) + surroundings;
}

function placeInDocument({ element, box }: { element: Element; box: DOMRect }) {
  const { scrollX = 0, scrollY = 0 } = element.ownerDocument.defaultView ?? {};
  return { left: Math.max(0, box.left + scrollX), top: Math.max(0, box.top + scrollY) };
}

function reachesView({ element, box }: { element: Element; box: DOMRect }): boolean {
  const { y } = placeOfFrame(element);
  return y + box.bottom > 0 && y + box.top < innerHeight;
}

/** The rows of a list or the days of a calendar that are marked, and dropdowns of the page's own making. */
const chosen =
  "[aria-selected=true]:not([role=tab]), :is([role=combobox], [aria-haspopup=listbox]):not(input, textarea, select, [contenteditable])";

/** What the page's forms hold, such as a letter with its address, and whether it goes to everybody. */
export function filledFields(): string[] {
  const findAll = (selector: string) =>
    reachableRoots().flatMap((root) => [...root.querySelectorAll<HTMLElement>(selector)]);
  // Boxes in a table often have no name, so that only the row tells what is ticked.
  const choices = labelAll(
    findAll(`input:is([type=checkbox i], [type=radio i]), [aria-checked], ${chosen}`).filter(
      (choice) => choice.checkVisibility(),
    ),
  );
  return findAll(
    `input, textarea, select, [contenteditable], [aria-checked=true], ${chosen}`,
  ).flatMap((field) => {
    if (field.matches(`input:checked, [aria-checked=true], ${chosen}`))
      return choices.get(field) || [];
    const value = valueOf(field);
    const shown = value ? field.checkVisibility() && value : entriesBefore(field);
    return shown ? `${nameOf(field)}: ${shown}` : [];
  });
}

/** The largest part of the page around an element that is short, and how the next larger one begins. */
export function textAround(element: HTMLElement | null): string {
  let text = "";
  let part: Element | null = element ?? document.body;
  while (part && part.localName !== "html") {
    const larger = "innerText" in part ? String(part.innerText).replaceAll(/\s+/g, " ").trim() : "";
    if (larger.length > longestAround)
      return `${larger.slice(0, longestAround)} … ${text}`.toWellFormed();
    text = larger || text;
    part = part.parentElement ?? (part.getRootNode() as Partial<ShadowRoot>).host ?? null;
  }
  return text;
}

const partOfPage =
  "input:not([type=hidden i]), textarea, select, [contenteditable]:not([contenteditable=false i]), a[href], h1, h2, h3, p, table, nav, [role=toolbar], [role=tablist]";

/**
 * A webmail takes each recipient out of the field, and shows him before it as something that can be removed. The field
 * itself may be hidden until somebody clicks there.
 */
function entriesBefore(field: HTMLElement): string {
  if (!field.matches("input:is(:not([type]), [type=text i], [type=email i])")) return "";
  for (let part = field; part.parentElement; part = part.parentElement) {
    const entries: string[] = [];
    let before = part.previousElementSibling as HTMLElement | null;
    while (before && !before.matches(`button, ${partOfPage}, :has(${partOfPage})`)) {
      if (before.matches(`${interactive}, :has(${interactive})`) && before.checkVisibility())
        entries.push(before.innerText);
      before = before.previousElementSibling as HTMLElement | null;
    }
    const text = entries.toReversed().join(" ").replaceAll(/\s+/g, " ").trim();
    if (text || before) return text;
  }
  return "";
}

/**
 * Takes the elements in the order of the page. Where several have one name, such as "Delete" in each row of
 * a table, the text of its row tells which one each is.
 */
function labelAll(
  elements: readonly HTMLElement[],
  mostOfValue = longestLabel,
): Map<HTMLElement, string> {
  const labels = new Map<HTMLElement, string>();
  for (const [name, alike] of Map.groupBy(elements, nameOf))
    for (const [place, element] of alike.entries()) {
      const others = [alike[place - 1], alike[place + 1]].filter((other) => other !== undefined);
      labels.set(
        element,
        [labelOf(element, name, mostOfValue), surroundingsOf(element, name, others)]
          .filter(Boolean)
          .join(" "),
      );
    }
  return labels;
}

/** The text of the largest part of the page that holds none of the others. */
function surroundingsOf(
  element: HTMLElement,
  name: string,
  others: readonly HTMLElement[],
): string {
  const root = element.getRootNode();
  if (!others.some((other) => other.getRootNode() === root)) return "";
  let part = element;
  while (part.parentElement && !others.some((other) => part.parentElement?.contains(other)))
    part = part.parentElement;
  if (part === element || part.getBoundingClientRect().height > innerHeight) return "";
  const text = part.innerText.replaceAll(/\s+/g, " ").trim();
  const isSection =
    text.length > longestRow && part.querySelectorAll(interactive).length > mostInRow;
  return text && text !== name && !isSection ? `(in: ${withEnd(text)})` : "";
}

/** As the latest reading of the page names it. */
export function labelOfMapped(element: HTMLElement): string {
  const mapped = reachableRoots().flatMap((root) => [
    ...root.querySelectorAll<HTMLElement>(`[${indexAttribute}]`),
  ]);
  return labelAll(mapped).get(element) ?? labelOf(element);
}

function labelOf(element: HTMLElement, name = nameOf(element), mostOfValue = longestLabel): string {
  const value = cutText(valueOf(element), mostOfValue);
  const text = [withEnd(name), value].filter(Boolean).join(": ");
  return [text, stateOf(element)].filter(Boolean).join(" ");
}

const holdsValue = (element: HTMLElement) =>
  element.isContentEditable || element.matches("input, textarea, select");

function nameOf(element: HTMLElement): string {
  return (
    firstText(holdsValue(element) ? "" : element.innerText, element.getAttribute("aria-label")) ||
    firstText(
      // Around a dropdown, it holds all options, too.
      (element as HTMLInputElement).labels?.[0]?.innerText.replace(element.innerText, ""),
      element.getAttribute("placeholder"),
      // A component's button shows what stands between the component's tags.
      ...Array.from(element.querySelectorAll("slot"), (slot) =>
        slot
          .assignedNodes({ flatten: true })
          .map(({ textContent }) => textContent)
          .join(""),
      ),
    ) ||
    nameOfIcon(element)
  );
}

/** A picture may tell what it stands for, and a link at least where it leads. */
function nameOfIcon(element: HTMLElement): string {
  const parts = [element, ...element.querySelectorAll("[aria-label], [alt], [title], title")];
  const names = parts.flatMap((part) => [
    ...["aria-label", "alt", "title"].map((name) => part.getAttribute(name)),
    part.localName === "title" ? part.textContent : "",
  ]);
  return firstText(...names, element.getAttribute("href"));
}

const firstText = (...texts: (string | null | undefined)[]) =>
  texts.map((text) => text?.trim()).find(Boolean) ?? "";

function valueOf(element: HTMLElement): string {
  if (!holdsValue(element)) return "";
  // The user's password must reach neither the model nor the stored chat. The value of a checkbox
  // is what a form would send, and says nothing.
  if (element.matches("input:is([type=password i], [type=checkbox i], [type=radio i])")) return "";
  // An empty line of an editor is a paragraph with a break in it, and would count twice or more.
  if (element.isContentEditable) return element.innerText.trim().replaceAll(/\n{3,}/g, "\n\n");
  const { selectedOptions } = element as HTMLSelectElement;
  if (selectedOptions) return Array.from(selectedOptions, ({ text }) => text).join(", ");
  return (element as HTMLInputElement).value.trim();
}

function stateOf(element: HTMLElement): string {
  const isInput = element.matches("input[type=checkbox i], input[type=radio i]");
  const isChecked = isInput
    ? (element as HTMLInputElement).checked
    : element.getAttribute("aria-checked") === "true";
  const hasState = isInput || element.hasAttribute("aria-checked");
  return [
    // Nothing else may tell what these are for.
    element.matches("input:is([type=password i], [type=file i])") &&
      `(${element.getAttribute("type")})`,
    hasState && (isChecked ? "(checked)" : "(not checked)"),
    element.matches(":disabled") && "(disabled)",
  ]
    .filter(Boolean)
    .join(" ");
}
