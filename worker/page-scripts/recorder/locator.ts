import type { RecorderLocator } from "#bridge/shared/recorder/records.ts";
import { accessibilityParent, allElements, isAriaVisible, isEditable } from "./elements.ts";
import { computeAccName, labelsOf, nameAtReplay, normalize, wholeText } from "./names.ts";
import { computeRole, roleAtReplay } from "./roles.ts";

const maxTextLength = 40;
/** The position among more matches than this says less than a CSS path. */
const maxIndexedMatches = 20;

interface Candidate {
  locator: RecorderLocator;
  matches(element: Element): boolean;
}

/** The most readable locator by which Playwright finds this element and no other. */
export function selectorFor(element: Element): RecorderLocator {
  let elements: Element[] | undefined;
  let indexed: RecorderLocator | undefined;
  for (const { locator, matches } of buildCandidates(element)) {
    if (!matches(element)) continue;
    const found = (elements ??= allElements()).filter(matches);
    if (found.length === 1) return locator;
    if (found.length <= maxIndexedMatches) indexed ??= { ...locator, nth: found.indexOf(element) };
  }
  return indexed ?? { kind: "css", value: cssPath(element) };
}

/** Best first, and lazily: an element with a test id never pays for a scan of roles and names. */
function* buildCandidates(element: Element): Generator<Candidate> {
  const testId = element.getAttribute("data-testid");
  if (testId) {
    yield {
      locator: { kind: "testid", value: testId },
      matches: (other) => other.getAttribute("data-testid") === testId,
    };
  }

  const role = computeRole(element);
  const name = role && computeAccName(element);
  if (role && name) {
    yield {
      locator: { kind: "role", value: role, name, exact: true },
      matches: (other) =>
        roleAtReplay(other) === role && nameAtReplay(other) === name && isAriaVisible(other),
    };
  }

  const placeholder = element.getAttribute("placeholder");
  if (placeholder) {
    yield {
      locator: { kind: "placeholder", value: placeholder, exact: true },
      matches: (other) => other.getAttribute("placeholder") === placeholder,
    };
  }

  const label = labelsOf(element).find(Boolean);
  if (label) {
    yield {
      locator: { kind: "label", value: label, exact: true },
      matches: (other) => labelsOf(other).includes(label),
    };
  }

  const texts = new Map<Element, string>();
  const text = isEditable(element) ? "" : normalize(wholeText(element, texts));
  const hasText = (other: Element) => normalize(wholeText(other, texts)) === text;
  if (text && text.length <= maxTextLength) {
    yield {
      locator: { kind: "text", value: text, exact: true },
      matches: (other) =>
        hasText(other) && !other.closest("head") && ![...other.children].some(hasText),
    };
  }
}

function cssPath(element: Element): string {
  const segments: string[] = [];
  for (let node: Element | null = element; node; node = accessibilityParent(node)) {
    const id = node.id && `#${CSS.escape(node.id)}`;
    const isAnchor = id && isStableId(node.id) && document.querySelectorAll(id).length === 1;
    segments.unshift(isAnchor ? id : tagSegment(node));
    if (isAnchor || node === document.body) break;
  }
  return segments.join(" > ");
}

/** React's `useId` counts the components that were mounted, which differs in the next run. */
const isStableId = (id: string) => !/[:«_]r_?[0-9a-z]+[:»_]/.test(id);

function tagSegment(element: Element): string {
  const { localName, parentNode } = element;
  const sameTag = [...(parentNode?.children ?? [])].filter((node) => node.localName === localName);
  const position = sameTag.length > 1 ? `:nth-of-type(${sameTag.indexOf(element) + 1})` : "";
  return CSS.escape(localName) + position;
}
