/** What a style sheet gives to the parts of a drawing. */
const paints = ["fill", "fill-opacity", "stroke", "stroke-width", "opacity", "color", "stop-color"];

/** The library copies a drawing as a whole, without the styles of its parts: they would be black. */
export function keepPaints(svg: SVGSVGElement): void {
  svg.cloneNode = (isDeep) => {
    Reflect.deleteProperty(svg, "cloneNode");
    const copy = svg.cloneNode(isDeep) as SVGSVGElement;
    const copies = copy.querySelectorAll<SVGElement>("*");
    for (const [index, part] of svg.querySelectorAll("*").entries()) {
      const style = getComputedStyle(part);
      for (const name of paints)
        copies[index]?.style.setProperty(name, style.getPropertyValue(name));
    }
    return copy;
  };
}
