/** What a style sheet gives to the parts of a drawing. */
const paints = ["fill", "fill-opacity", "stroke", "stroke-width", "opacity", "color", "stop-color"];

/** Loads nothing. A copy made in the page would request its files again, as if the app did. */
const inertDocument = document.implementation.createHTMLDocument();

/** Holds the link of an icon to another file, which the browser would load for a `href`. */
export const fileLink = "data-file-link";

/** Replaces the way in which the library is about to copy a picture. */
export function prepareCopy(node: Node): void {
  if (node instanceof SVGSVGElement) copyOnceBy(node, copyDrawing);
  else if (node instanceof HTMLImageElement && node.src.startsWith("http"))
    copyOnceBy(node, copyImage);
}

function copyOnceBy<Copied extends Element>(element: Copied, copy: (element: Copied) => Node) {
  element.cloneNode = () => {
    Reflect.deleteProperty(element, "cloneNode");
    return copy(element);
  };
}

/** The library asks it for its address, fetches that, and sets the picture itself in its place. */
function copyImage(image: HTMLImageElement): HTMLImageElement {
  const { src } = image;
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
