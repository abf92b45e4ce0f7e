import { bareMark, readPhoto } from "./copies.ts";

/** What the browser tells of an element's looks, as far as the library asks for it. */
type Looks =
  | CSSStyleDeclaration
  | Pick<CSSStyleDeclaration, "cssText" | "transformOrigin">
  | Pick<CSSStyleDeclaration, "cssText" | "getPropertyValue" | "getPropertyPriority">;

/**
 * Most of an element's hundreds of properties have the values of the page itself. One rule gives these to
 * all copies, and each copy has only its others. With all of them, the page would stand still for seconds.
 */
export function createStyleReader() {
  const page = getComputedStyle(document.documentElement);
  const common = Array.from(page, (name) => {
    const value = page.getPropertyValue(name);
    // The library loads the files that an element names, and not those of a rule.
    return [name, value.includes("url(") ? "none" : value] as const;
  });

  return {
    names: common.map(([name]) => name),
    /** The parts of a drawing have attributes, which any rule would outdo. */
    commonRule: `:where(foreignObject :not([${bareMark}], foreignObject svg *)) {
      ${common.map((line) => line.join(":")).join(";")}
    }`,
    read(element: Element, part?: string): Looks {
      const style = getComputedStyle(element, part);
      if (part) return readPart(element, style);
      // For the library, an empty text is none.
      let text = " ";
      for (const [name, commonValue] of common) {
        const value =
          name === "background-image"
            ? readBackground(element, style)
            : style.getPropertyValue(name);
        if (value !== commonValue) text += `${name}:${value};`;
      }
      // Such a size is told without the scroll bars.
      if (
        element instanceof HTMLElement &&
        style.boxSizing === "content-box" &&
        /auto|scroll/.test(style.overflow)
      )
        text += `box-sizing:border-box;width:${element.offsetWidth}px;height:${element.offsetHeight}px;`;
      return { cssText: text, transformOrigin: style.transformOrigin };
    },
  };
}

/** Of `::before` and `::after`, the library reads each property. */
function readPart(element: Element, style: CSSStyleDeclaration): Looks {
  if (style.content === "none" || !style.backgroundImage.includes("url(")) return style;
  const background = readBackground(element, style);
  return {
    cssText: "",
    getPropertyValue: (name) =>
      name === "background-image" ? background : style.getPropertyValue(name),
    getPropertyPriority: () => "",
  };
}

/** The last one lies below the others, such as a shade. */
const lastFile = /url\("([^"]+)"\)$/;

function readBackground(
  element: Element,
  { backgroundImage, backgroundSize, backgroundAttachment }: CSSStyleDeclaration,
): string {
  const isFitted = /(cover|contain|100%)( auto)?$/.test(backgroundSize);
  const address = isFitted && lastFile.exec(backgroundImage)?.[1];
  if (!address) return backgroundImage;
  // The page shows it already, so it is there at once.
  const photo = new Image();
  photo.src = address;
  const box = backgroundAttachment.includes("fixed") ? document.documentElement : element;
  const shown = readPhoto(photo, box.getBoundingClientRect());
  return shown ? backgroundImage.replace(lastFile, `url("${shown}")`) : backgroundImage;
}
