// Some buttons and menus show only while the pointer is over their row or their title. A replay has
// to go there first: else it finds nothing, or the button of the row that the mouse happens to be on.
import { ancestorsOf } from "./elements.ts";
import { elementAt } from "./hit-test.ts";
import { changedClasses } from "./state-classes.ts";

/** Menus wait a moment before they open, and then move. */
const openingMs = 1000;

export class HoverReveals {
  /** What the app has shown since the last press, with the element that the pointer had just reached. */
  readonly #revealed = new Map<Node, Element>();
  /** Boxes that have grown from nothing below the pointer, which they do each time anew. */
  readonly #grown = new WeakMap<Node, Element>();
  /** The classes that elements have got or lost since then, and what the pointer had reached first. */
  readonly #classes = new Map<Node, { names: Set<string>; reached: Element }>();
  readonly #observer = new MutationObserver((changes) => this.#note(changes));
  #reached: { element: Element; time: number } | undefined;

  watch(signal: AbortSignal): void {
    // What a list shows while it scrolls is not due to the pointer either.
    const onScroll = () => (this.#reached = undefined);
    document.addEventListener("scroll", onScroll, { capture: true, passive: true, signal });
    document.addEventListener("transitionrun", (event) => this.#noteGrowth(event), { signal });
    signal.addEventListener("abort", () => this.#observer.disconnect());
    this.#observer.observe(document, {
      subtree: true,
      childList: true,
      attributeFilter: ["style", "hidden", "class"],
      attributeOldValue: true,
    });
  }

  noteHover(element: Element): void {
    if (this.#reached?.element !== element) this.#reached = { element, time: performance.now() };
  }

  /** What shows from now on is not due to the pointer's place. */
  notePress(): void {
    this.#observer.takeRecords();
    this.#revealed.clear();
    this.#classes.clear();
    this.#reached = undefined;
  }

  /** What the pointer has to be on for the element to show. */
  causeOf(element: Element): Element | undefined {
    this.#note(this.#observer.takeRecords());
    const rules = [...document.styleSheets].flatMap((sheet) => [...visibilityRules(sheet)]);
    const path: Element[] = [];
    for (const node of [element, ...ancestorsOf(element)]) {
      const cause = this.#revealed.get(node) ?? this.#grown.get(node);
      if (cause?.isConnected && !node.contains(cause)) return cause;
      if (rules.some(({ selector }) => isByHovering(selector, node))) return besides(node);
      path.push(node);
      const { names = [], reached } = this.#classes.get(node) ?? {};
      const isShown = (part: Element) =>
        !part.contains(reached!) && [...names].some((name) => isShownBy(name, part, rules));
      if (reached?.isConnected && path.some(isShown)) return reached;
    }
    return undefined;
  }

  /** Some buttons lie in such a box. */
  #noteGrowth({ target, propertyName }: TransitionEvent): void {
    const reached = this.#justReached();
    if (!reached || !(target instanceof Element) || !/^(width|height)$/.test(propertyName)) return;
    const hasGrown = target.getAnimations().some(({ effect }) => {
      const [first] = effect instanceof KeyframeEffect ? effect.getKeyframes() : [];
      return first?.[propertyName] === "0px";
    });
    if (hasGrown) this.#grown.set(target, reached);
  }

  #justReached(): Element | undefined {
    const { element, time = 0 } = this.#reached ?? {};
    return performance.now() - time > openingMs ? undefined : element;
  }

  #note(changes: MutationRecord[]): void {
    const reached = this.#justReached();
    if (!reached) return;
    for (const change of changes) {
      const { attributeName, oldValue, target, addedNodes } = change;
      if (attributeName === "class") {
        const known = this.#classes.get(target) ?? { names: new Set(), reached };
        for (const name of changedClasses(change)) known.names.add(name);
        this.#classes.set(target, known);
        continue;
      }
      const wasHidden =
        attributeName === "hidden" || /(display: *none|hidden)/.test(oldValue ?? "");
      const shown = attributeName ? [target].filter(() => wasHidden) : addedNodes;
      for (const node of shown) this.#revealed.set(node, reached);
    }
  }
}

/** What shows beside the element in what holds them both: a text, if there is any. */
function besides(element: Element): Element | undefined {
  let empty: Element | undefined;
  for (const node of ancestorsOf(element)) {
    const { left, top, width, height } = node.getBoundingClientRect();
    const hits = [0.5, 0.25, 0.75, 0.1, 0.9]
      .map((part) => elementAt({ x: left + width * part, y: top + height / 2 }))
      .filter((hit) => hit !== undefined && node.contains(hit) && !element.contains(hit));
    const texts = hits.filter((hit) => hit!.textContent.replace(element.textContent, "").trim());
    const beside = texts.find((hit) => hit !== node) ?? texts[0];
    if (beside) return beside;
    empty ??= hits[0];
  }
  return empty;
}

/** A rule may also hold without the pointer, as that for "a, a:hover" does. */
const isByHovering = (selector: string, element: Element): boolean =>
  selector.includes(":hover") &&
  element.matches(selector) &&
  !element.matches(selector.replaceAll(":hover", ":not(*)"));

interface VisibilityRule {
  selector: string;
  hides: boolean;
}

/** Whether the element shows since this class has come to, or gone from, what is around it. */
function isShownBy(name: string, element: Element, rules: readonly VisibilityRule[]): boolean {
  if (!/^[\w-]+$/.test(name)) return false;
  const part = new RegExp(String.raw`\.${name}(?![\w-])`, "g");
  return rules.some(
    ({ selector, hides }) =>
      selector.search(part) >= 0 &&
      element.matches(hides ? selector.replaceAll(part, `:not(.${name})`) : selector),
  );
}

function* visibilityRules(
  rules: CSSStyleSheet | CSSRule,
  outer = "",
): Generator<VisibilityRule, void, undefined> {
  for (const rule of rulesIn(rules)) {
    if (rule instanceof CSSMediaRule && !matchMedia(rule.conditionText).matches) continue;
    const selector = rule instanceof CSSStyleRule ? nest(rule.selectorText, outer) : outer;
    const style = "style" in rule ? (rule.style as CSSStyleDeclaration) : undefined;
    if (style?.display || style?.visibility)
      yield { selector, hides: style.display === "none" || style.visibility === "hidden" };
    yield* visibilityRules(rule, selector);
  }
}

function rulesIn(rules: CSSStyleSheet | CSSRule): Iterable<CSSRule> {
  try {
    return "cssRules" in rules ? rules.cssRules : [];
  } catch {
    // A style sheet of another site can't be read.
    return [];
  }
}

function nest(selector: string, outer: string): string {
  if (!outer) return selector;
  return selector.includes("&")
    ? selector.replaceAll("&", `:is(${outer})`)
    : `:is(${outer}) ${selector}`;
}
