/// <reference lib="dom" />
// Words in the colour of what lies behind them, or too small to be read. Whoever put them into a page may have
// meant them for a model alone.

/** In pixels. */
const smallestSize = 2;
/** Of 255, for each of red, green and blue. */
const leastContrast = 16;

const media = "canvas, iframe, img, svg, video";

/** Undefined for one that lets others through, or is written in another way. */
const channelsOf = (color: string): number[] | undefined =>
  color.startsWith("rgb(") ? color.match(/[\d.]+/g)?.map(Number) : undefined;

const parentOf = (element: Element): Element | null =>
  element.parentElement ?? (element.getRootNode() as Partial<ShadowRoot>).host ?? null;

const isPainted = ({ backgroundColor, backgroundImage, content }: CSSStyleDeclaration) =>
  content !== "none" && (backgroundImage !== "none" || !backgroundColor.endsWith(", 0)"));

/** By the element whose words lie on it. Undefined where it is not plain. */
type ColorsBehind = Map<Element, number[] | undefined>;

function colorBehind(element: Element, known: ColorsBehind): number[] | undefined {
  const passed: Element[] = [];
  let around: Element | null = element;
  while (around && !known.has(around)) {
    passed.push(around);
    const style = getComputedStyle(around);
    const drawn = [getComputedStyle(around, "::before"), getComputedStyle(around, "::after")];
    if (style.backgroundImage !== "none" || drawn.some(isPainted)) known.set(around, undefined);
    else if (isPainted(style)) known.set(around, channelsOf(style.backgroundColor));
    else around = parentOf(around);
  }
  const { colorScheme } = getComputedStyle(document.documentElement);
  const paper = colorScheme.includes("dark") ? undefined : [255, 255, 255];
  const found = around ? known.get(around) : paper;
  for (const each of passed) known.set(each, found);
  return found;
}

/** Many a title lies on a picture that does not hold it. */
function liesOnOthers(element: Element, painted: readonly Element[]): boolean {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  return painted.some((other) => {
    const box = other.getBoundingClientRect();
    const meets = box.left < right && left < box.right && box.top < bottom && top < box.bottom;
    return meets && !other.contains(element) && !element.contains(other);
  });
}

/** For the elements of one root, as long as nothing changes there. */
export function findUnseenWords(root: Document | ShadowRoot): (element: Element) => boolean {
  const known: ColorsBehind = new Map();
  let painted: Element[] | undefined;
  return (element) => {
    const texts = [...element.childNodes].filter(({ nodeName }) => nodeName === "#text");
    if (!texts.some(({ nodeValue }) => nodeValue?.trim())) return false;
    const { color, fontSize } = getComputedStyle(element);
    if (Number.parseFloat(fontSize) <= smallestSize) return true;
    const [own, behind] = [channelsOf(color), colorBehind(element, known)];
    if (!own?.every((channel, at) => Math.abs(channel - (behind?.[at] ?? NaN)) < leastContrast))
      return false;
    painted ??= [...root.querySelectorAll("*")].filter(
      (other) => other.matches(media) || isPainted(getComputedStyle(other)),
    );
    return !liesOnOthers(element, painted);
  };
}
