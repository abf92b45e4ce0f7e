import type { RecorderLocator } from "#bridge/shared/recorder/records.ts";
import { isUnsure } from "#bridge/shared/recorder/statements.ts";
import { allElements, ancestorsOf, isEditable } from "./elements.ts";
import { type Candidate, maxIndexedMatches, maxTextLength, Parts } from "./parts.ts";
import { isStateClass } from "./state-classes.ts";
import {
  beginAriaCaches,
  elementText,
  endAriaCaches,
  getAriaRole,
  getElementAccessibleNameText,
  getElementLabels,
  isElementHiddenForAria,
  isElementVisible,
  isGuidLike,
  normalizeWhiteSpace,
  type TextCache,
} from "./playwright-rules.js";

/** Longer ones hold what changes: prices, dates, counters. */
const maxNameLength = 150;

/** The most readable locator by which Playwright finds this element and no other. */
export function selectorFor(element: Element): RecorderLocator {
  beginAriaCaches();
  try {
    return chooseLocator(element);
  } finally {
    endAriaCaches();
  }
}

/** For a label that shows only an icon: by what names the checkbox in it. */
export function labelLocator(control: Element): RecorderLocator | undefined {
  for (const name of ["data-testid", "aria-label", "title", "id", "value"]) {
    const text = control.getAttribute(name);
    if (!text || (name === "id" && !isStableId(text))) continue;
    const value = `label:has([${name}=${JSON.stringify(text)}])`;
    if (allElements().filter((one) => one.matches(value)).length === 1)
      return { kind: "css", value };
  }
  return undefined;
}

function chooseLocator(element: Element): RecorderLocator {
  const texts: TextCache = new Map();
  let elements: Element[] | undefined;
  let own: Candidate | undefined;
  let indexed: RecorderLocator | undefined;
  for (const candidate of buildCandidates(element, texts)) {
    if (!candidate.matches(element)) continue;
    own ??= candidate;
    const found = findSome((elements ??= allElements()), candidate, maxIndexedMatches);
    if (found.length === 1) return candidate.locator;
    if (found.length > 0) indexed ??= { ...candidate.locator, nth: found.indexOf(element) };
  }
  const parts = new Parts(element, own ?? bareCandidate(element), texts);
  const inRow = parts.locateInRow();
  if (inRow) return inRow;
  const path: RecorderLocator = { kind: "css", value: cssPath(element) };
  // An id that counts elements of the same name says no more than their order, and may begin at random.
  const isCounted = indexed !== undefined && /\d$/.test(path.value);
  return isUnsure(path) || isCounted ? (parts.locateNearText() ?? indexed ?? path) : path;
}

/** Nothing when there are more than `most`. */
function findSome(elements: Element[], { matches }: Candidate, most: number): Element[] {
  const found: Element[] = [];
  for (const element of elements) {
    if (!matches(element)) continue;
    if (found.length === most) return [];
    found.push(element);
  }
  return found;
}

/** Best first, and lazily: an element with a test id never pays for a scan of roles and names. */
function* buildCandidates(element: Element, texts: TextCache): Generator<Candidate> {
  const testId = element.getAttribute("data-testid");
  if (testId) {
    yield {
      locator: { kind: "testid", value: testId },
      matches: (other) => other.getAttribute("data-testid") === testId,
    };
  }

  if (element instanceof HTMLIFrameElement && element.title) {
    const value = `iframe[title=${JSON.stringify(element.title)}]`;
    yield {
      locator: { kind: "css", value },
      matches: (other) => other.matches(value),
    };
  }

  const text = isEditable(element) ? "" : elementText(texts, element).normalized;
  const role = getAriaRole(element);
  const name = role ? accessibleName(element) : "";
  // What the style sheet adds differs from moment to moment: an icon, or a hint on what is pointed at.
  const isDecorated = text !== "" && name !== text && name.includes(text);
  const stableName = isDecorated ? text : name;
  if (role && stableName && stableName.length <= maxNameLength) {
    const part = stableName.toLowerCase();
    yield {
      locator: {
        kind: "role",
        value: role,
        name: stableName,
        ...(!isDecorated && { exact: true }),
      },
      matches: (other) =>
        (isDecorated || !isPlainlyOther(other, name, texts)) &&
        getAriaRole(other) === role &&
        (isDecorated
          ? accessibleName(other).toLowerCase().includes(part)
          : accessibleName(other) === name) &&
        !isElementHiddenForAria(other),
    };
  }

  const placeholder = element.getAttribute("placeholder");
  if (placeholder) {
    yield {
      locator: { kind: "placeholder", value: placeholder, exact: true },
      matches: (other) => other.getAttribute("placeholder") === placeholder,
    };
  }

  const label = labelsOf(element, texts).find(Boolean);
  if (label && label.length <= maxNameLength) {
    yield {
      locator: { kind: "label", value: label, exact: true },
      matches: (other) => labelsOf(other, texts).includes(label),
    };
  }

  if (text && text.length <= maxTextLength && !isJoined(element, texts)) {
    const hasText = (node: Element | ShadowRoot) => elementText(texts, node).normalized === text;
    yield {
      locator: { kind: "text", value: text, exact: true },
      matches: (other) =>
        hasText(other) &&
        ![...other.children].some(hasText) &&
        !(other.shadowRoot && hasText(other.shadowRoot)),
    };
    // Beside its text, too, an entry of a list is known by it. A number may be the value that is set.
    if (/\p{L}/u.test(text)) {
      yield {
        locator: {
          kind: "css",
          value: `${element.localName}:has(> :text-is(${JSON.stringify(text)}))`,
        },
        matches: (other) =>
          other.localName === element.localName &&
          [...other.children].some((child) => hasText(child) && ![...child.children].some(hasText)),
      };
    }
  }
}

/** The text of a list or a group changes with each of its entries. */
const isJoined = (element: Element, texts: TextCache) =>
  [...element.childNodes].every((node) => !(node instanceof Text && node.data.trim())) &&
  [...element.children].filter((child) => elementText(texts, child).normalized).length > 1;

/** For an element without a name, which only what is around it tells from others. */
function bareCandidate(element: Element): Candidate {
  const role = getAriaRole(element);
  if (!role) {
    const { localName } = element;
    return {
      locator: { kind: "css", value: CSS.escape(localName) },
      matches: (other) => other.localName === localName,
    };
  }
  return {
    locator: { kind: "role", value: role },
    matches: (other) => getAriaRole(other) === role && !isElementHiddenForAria(other),
  };
}

/** Spares most elements the search for all that may name them. */
function isPlainlyOther(element: Element, name: string, texts: TextCache): boolean {
  const hasOtherSources =
    element.childElementCount > 0 ||
    element.shadowRoot !== null ||
    element.matches(
      "input, select, textarea, [aria-label], [aria-labelledby], [aria-owns], [title]",
    ) ||
    (element instanceof HTMLButtonElement && element.labels.length > 0);
  return !hasOtherSources && !name.includes(elementText(texts, element).normalized);
}

const accessibleName = (element: Element) =>
  normalizeWhiteSpace(getElementAccessibleNameText(element, false));

const labelsOf = (element: Element, texts: TextCache) =>
  getElementLabels(texts, element).map(({ normalized }) => normalized);

/** As Playwright does, also inside of open shadow roots. */
type FindAll = (selector: string) => Element[];

/** From the nearest element that has a name of its own. */
export function cssPath(element: Element): string {
  const segments: string[] = [];
  const shadowRoots = allElements().flatMap(({ shadowRoot }) => shadowRoot ?? []);
  const findAll: FindAll = (selector) =>
    [document, ...shadowRoots].flatMap((root) => [...root.querySelectorAll(selector)]);
  for (const node of [element, ...ancestorsOf(element)]) {
    const anchor = idAnchor(node, findAll) ?? classAnchor(node, findAll);
    segments.unshift(anchor ?? tagSegment(node));
    if (anchor || node === document.body) break;
  }
  return segments.join(" > ");
}

function idAnchor({ id }: Element, findAll: FindAll): string | undefined {
  const selector = `#${CSS.escape(id)}`;
  const isAnchor = id && isStableId(id) && findAll(selector).length === 1;
  return isAnchor ? selector : undefined;
}

/** Widgets name their parts by classes. A page may hold several widgets, of which one is open. */
function classAnchor(element: Element, findAll: FindAll): string | undefined {
  // Beside "px-2" or "hover:underline", a class names a look, which the next banner may have too.
  if (/:|-\d/.test(element.classList.value)) return undefined;
  for (const name of element.classList) {
    if (!/^[a-z]+([-_]+[a-z]+)+$/i.test(name) || isStateClass(name)) continue;
    const others = findAll(`.${name}`).filter((other) => other !== element);
    if (others.length === 0) return `.${name}`;
    if (
      others.length <= maxIndexedMatches &&
      isElementVisible(element) &&
      !others.some(isElementVisible)
    )
      return `.${name}:visible`;
  }
  return undefined;
}

/**
 * React's `useId` and others count the components that were mounted, and some ids hold random numbers, or
 * letters with digits between them.
 */
const isStableId = (id: string) =>
  !/[:«_]r_?[0-9a-z]+[:»_]|\d{3}|\d[-_]|[a-z]\d+[a-z]+\d/i.test(id) && !isGuidLike(id);

function tagSegment(element: Element): string {
  const { localName, parentNode } = element;
  const sameTag = [...(parentNode?.children ?? [])].filter((node) => node.localName === localName);
  const position = sameTag.length > 1 ? `:nth-of-type(${sameTag.indexOf(element) + 1})` : "";
  return CSS.escape(localName) + position;
}
