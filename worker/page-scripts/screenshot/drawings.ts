/** What a style sheet gives to the parts of a drawing. */
const paints = ["fill", "fill-opacity", "stroke", "stroke-width", "opacity", "color", "stop-color"];

/**
 * The library copies a drawing as a whole, without the styles of its parts: they would be black. It
 * takes old links for selectors, and fails at one that leads to another file or to an id like "a:b".
 */
export function prepareCopy(svg: SVGSVGElement): void {
  svg.cloneNode = (isDeep) => {
    Reflect.deleteProperty(svg, "cloneNode");
    const copy = svg.cloneNode(isDeep) as SVGSVGElement;
    const copies = copy.querySelectorAll<SVGElement>("*");
    for (const [index, part] of svg.querySelectorAll("*").entries()) {
      const style = getComputedStyle(part);
      for (const name of paints)
        copies[index]?.style.setProperty(name, style.getPropertyValue(name));
    }
    for (const use of copy.querySelectorAll("use")) {
      const oldLink = use.getAttribute("xlink:href");
      use.removeAttribute("xlink:href");
      if (oldLink !== null && !use.hasAttribute("href")) use.setAttribute("href", oldLink);
    }
    return copy;
  };
}
