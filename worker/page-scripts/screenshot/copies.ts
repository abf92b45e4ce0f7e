/** What a style sheet gives to the parts of a drawing. */
const paints = ["fill", "fill-opacity", "stroke", "stroke-width", "opacity", "color", "stop-color"];

/** Loads nothing. A copy made in the page would request its files again, as if the app did. */
export const inertDocument = document.implementation.createHTMLDocument();

/** Holds the link of an icon to another file, which the browser would load for a `href`. */
export const fileLink = "data-file-link";

/** Replaces the way in which the library is about to copy what it would copy wrongly. */
export function prepareCopy(node: Node): void {
  if (node instanceof SVGSVGElement) copyOnceBy(node, copyDrawing);
  else if (node instanceof HTMLImageElement) copyOnceBy(node, copyShown);
  else if (node instanceof HTMLCanvasElement) copyOnceBy(node, copyCanvas);
  else if (node instanceof HTMLVideoElement) copyOnceBy(node, copyVideo);
  else if (node instanceof HTMLElement && isClosed(node)) copyOnceBy(node, createPlaceholder);
  else if (node instanceof HTMLAudioElement) copyOnceBy(node, copyAudio);
  else if (node instanceof HTMLInputElement) copyOnceBy(node, copyState("checked"));
  else if (node instanceof HTMLOptionElement) copyOnceBy(node, copyState("selected"));
  else if (node instanceof HTMLSlotElement) showFallbackOnce(node);
  else if (node instanceof HTMLElement && isScrolled(node))
    copyOnceBy(node, (element) => copyScrolled(element));
  else if (node instanceof HTMLElement && endsWithMargin(node)) copyOnceBy(node, copyUnsized);
  else if (node instanceof HTMLElement && node.localName.includes("-")) copyOnceBy(node, copyAlone);
}

/** Has the page itself drawn as far as the user has scrolled. What is sticky or fixed stays in its place. */
export function prepareView(): void {
  const { documentElement: root, scrollingElement } = document;
  copyOnceBy(root, () => copyScrolled(root, scrollingElement ?? root));
}

/** Of an element that is the app's own, no code runs for such a copy. No image would load in the inert one. */
const copyAlone = (element: HTMLElement) => document.adoptNode(inertDocument.importNode(element));

export function copyOnceBy<Copied extends Element>(
  element: Copied,
  copy: (element: Copied) => Node,
) {
  element.cloneNode = () => {
    Reflect.deleteProperty(element, "cloneNode");
    return copy(element);
  };
}

/** The library asks a slot only for what the page has put there. */
function showFallbackOnce(slot: HTMLSlotElement): void {
  slot.assignedNodes = () => {
    Reflect.deleteProperty(slot, "assignedNodes");
    return slot.assignedNodes({ flatten: true });
  };
}

/** What the browser has chosen from several pictures. */
const addressOf = ({ currentSrc, src }: HTMLImageElement) => currentSrc || src;

function copyShown(image: HTMLImageElement): Node {
  const photo = readShown(image);
  if (photo) return Object.assign(createPlaceholder(), { src: photo });
  return addressOf(image).startsWith("http") ? copyImage(image) : image.cloneNode();
}

/** The library asks it for its address, fetches that, and sets the picture itself in its place. */
function copyImage(image: HTMLImageElement): HTMLImageElement {
  const src = addressOf(image);
  const copy = inertDocument.importNode(image);
  copy.removeAttribute("src");
  copy.removeAttribute("srcset");
  return Object.defineProperty(copy, "src", {
    get: () => src,
    set(embedded: string) {
      copy.setAttribute("src", embedded);
    },
  });
}

const readShown = (photo: HTMLImageElement | HTMLCanvasElement) =>
  /none|scale-down/.test(getComputedStyle(photo).objectFit)
    ? null
    : readPhoto(photo, photo.getBoundingClientRect());

/**
 * Returns a photo at the size at which a box shows it, unless it is hardly larger. The page would stand still
 * for a second with each one that came into the picture as large as a camera takes it. That of another site
 * cannot be read.
 */
export function readPhoto(
  photo: HTMLImageElement | HTMLCanvasElement,
  { width, height }: DOMRect,
): string | null {
  const [naturalWidth, naturalHeight] =
    photo instanceof HTMLCanvasElement
      ? [photo.width, photo.height]
      : [photo.naturalWidth, photo.naturalHeight];
  const scale = Math.min(1, Math.max(width / naturalWidth, height / naturalHeight));
  // The app may have revoked such an address, under which nothing could be loaded again.
  const isOwn = photo instanceof HTMLImageElement && photo.src.startsWith("blob:");
  const isLarge = naturalWidth * naturalHeight >= 1_000_000 && scale <= 0.5;
  if (naturalWidth === 0 || (!isLarge && !isOwn)) return null;
  const canvas = document.createElement("canvas");
  canvas.width = Math.ceil(naturalWidth * scale) || 1;
  canvas.height = Math.ceil(naturalHeight * scale) || 1;
  const context = canvas.getContext("2d");
  if (context) context.imageSmoothingQuality = "medium";
  context?.drawImage(photo, 0, 0, canvas.width, canvas.height);
  try {
    return canvas.toDataURL();
  } catch {
    return null;
  }
}

const emptyImage = "data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEAAAAALAAAAAABAAEAAAIBAAA=";

function createPlaceholder(): HTMLImageElement {
  const image = inertDocument.createElement("img");
  image.src = emptyImage;
  return image;
}

/** Such as a map of another site. Without anything in its place, what follows it would move up. */
const isClosed = (element: HTMLElement) =>
  element instanceof HTMLIFrameElement
    ? !element.contentDocument
    : element.matches("object, embed");

const copyCanvas = (canvas: HTMLCanvasElement) => copyPixels(canvas, readShown(canvas));

function copyPixels(canvas: HTMLCanvasElement, shown: string | null = null): HTMLImageElement {
  const copy = createPlaceholder();
  try {
    if (canvas.width > 0 && canvas.height > 0) copy.src = shown ?? canvas.toDataURL();
  } catch {
    // What comes from another site may be shown, but not read.
  }
  return copy;
}

function copyVideo(video: HTMLVideoElement): HTMLImageElement {
  if (video.poster && video.paused && video.played.length === 0) {
    const poster = inertDocument.createElement("img");
    poster.src = video.poster;
    return poster.src.startsWith("http") ? copyImage(poster) : poster;
  }
  const canvas = document.createElement("canvas");
  canvas.width = video.clientWidth;
  canvas.height = video.clientHeight;
  canvas.getContext("2d")?.drawImage(video, 0, 0, canvas.width, canvas.height);
  return copyPixels(canvas);
}

/** A copy of music that plays by itself would play, too, and nobody could stop it. */
function copyAudio(audio: HTMLAudioElement): HTMLAudioElement {
  const copy = inertDocument.importNode(audio);
  copy.removeAttribute("src");
  copy.removeAttribute("autoplay");
  return copy;
}

/** The picture is drawn from a text, which holds attributes alone. */
const copyState =
  <Name extends "checked" | "selected">(name: Name) =>
  (element: HTMLElement & Record<Name, boolean>) => {
    const copy = element.cloneNode() as HTMLElement;
    copy.toggleAttribute(name, element[name]);
    return copy;
  };

/** The page itself is drawn at its full length, unless `prepareView` was called. */
const isScrolled = (element: HTMLElement) =>
  (element.scrollTop !== 0 || element.scrollLeft !== 0) &&
  element !== document.scrollingElement &&
  !element.matches("textarea");

/** Of an element that has only the styles which our own script gives it. */
export const bareMark = "data-bare";

const scrolledMark = "data-scrolled";

const unsizedMark = "data-unsized";

/** The library gives each copy the styles of its element, and only these stand above them. */
export const copiesStyle = `
  html { display: flow-root !important }
  style { display: none !important }
  body body { display: inline-block !important }
  [${unsizedMark}] { height: auto !important }
  [${scrolledMark}] {
    scroll-snap-type: both mandatory !important;
    scroll-padding: 0 !important;
    scroll-behavior: auto !important;
  }
  [${scrolledMark}=static] { position: relative !important }
  html[${scrolledMark}] { overflow: hidden !important }
  [${scrolledMark}] * { scroll-snap-align: none !important }`;

/** No script can scroll in a picture, but the browser itself goes to where the content snaps. */
function copyScrolled(element: HTMLElement, { scrollLeft, scrollTop }: Element = element): Node {
  const copy = copyAlone(element);
  copy.setAttribute(scrolledMark, getComputedStyle(element).position);
  const view = inertDocument.createElement("div");
  view.style.cssText = `position:absolute;left:${scrollLeft}px;top:${scrollTop}px;width:100%;height:100%;scroll-snap-align:start !important`;
  view.setAttribute(bareMark, "");
  copy.append(view);
  return copy;
}

/** The margin of its last paragraph, say, lies below it, and would be lost below a given height. */
const endsWithMargin = (element: HTMLElement) =>
  findGap(element, "bottom") > parseFloat(getComputedStyle(element).marginBottom);

function copyUnsized(element: HTMLElement): Node {
  const copy = copyAlone(element);
  copy.setAttribute(unsizedMark, "");
  return copy;
}

/** The space that an element keeps above or below itself, with the margins of what it begins or ends with. */
export function findGap(element: Element, side: "top" | "bottom"): number {
  const edge = element.getBoundingClientRect()[side];
  const margins = [0];
  let inner: Element | null = element;
  while (inner && inner.getBoundingClientRect()[side] === edge) {
    margins.push(parseFloat(getComputedStyle(inner).getPropertyValue(`margin-${side}`)));
    inner = side === "top" ? inner.firstElementChild : inner.lastElementChild;
  }
  return Math.max(...margins) + Math.min(...margins);
}

/**
 * The library copies a drawing as a whole, without the styles of its parts: they would be black. It
 * takes old links for selectors, and fails at one that leads to another file or to an id like "a:b".
 */
function copyDrawing(svg: SVGSVGElement): SVGSVGElement {
  const copy = inertDocument.importNode(svg, true);
  const copies = copy.querySelectorAll<SVGElement>("*");
  for (const [index, part] of svg.querySelectorAll("*").entries()) {
    const style = getComputedStyle(part);
    for (const name of paints) copies[index]?.style.setProperty(name, style.getPropertyValue(name));
  }
  for (const use of copy.querySelectorAll("use")) {
    const link = use.getAttribute("href") ?? use.getAttribute("xlink:href") ?? "";
    use.removeAttribute("xlink:href");
    use.removeAttribute("href");
    use.setAttribute(link.startsWith("#") ? "href" : fileLink, link);
  }
  return copy;
}
