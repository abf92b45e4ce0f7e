import { idAttribute, nameAttribute, overlayClass } from "../dom.ts";

const accent = "#7f22fe";
const green = "#00ff00";

const looks = {
  hover: { border: `2px solid ${accent}`, background: `${accent}0d` },
  selected: { border: `3px solid ${accent}`, background: `${accent}0d` },
  highlighted: { border: `3px solid ${green}`, background: `${green}0d` },
};

/** A box over an element of the page, with a label below it. */
export class Overlay {
  readonly #box = createDiv(
    "position:absolute;top:0;left:0;z-index:2147483647;box-sizing:border-box;margin:0;border-radius:4px;pointer-events:none;transition:none",
  );
  readonly #label = createDiv(
    `position:absolute;left:0;top:100%;margin-top:4px;padding:3px 5px;border-radius:4px;background:${accent};color:#fff;font:12px/1.3 monospace;white-space:nowrap;display:none`,
  );
  readonly #element: Element;

  constructor(element: Element, look: keyof typeof looks) {
    this.#element = element;
    this.#box.className = overlayClass;
    this.#box.append(this.#label);
    const file = element.getAttribute(idAttribute)?.split(":")[0]?.replaceAll("\\", "/");
    if (look !== "hover") this.#label.append(createDiv("", "✦ Edit with AI"));
    this.#label.append(createDiv("", element.getAttribute(nameAttribute) || "<unknown>"));
    if (file) this.#label.append(createDiv("font-size:10px;opacity:0.8", file));
    this.setLook(look);
    this.showLabel(look === "hover");
    document.body.append(this.#box);
    this.reposition();
  }

  setLook(look: keyof typeof looks): void {
    Object.assign(this.#box.style, looks[look]);
  }

  showLabel(isShown: boolean): void {
    this.#label.style.display = isShown ? "block" : "none";
  }

  reposition(): void {
    const { style } = this.#box;
    // The app may have rendered another page since the element was selected.
    style.display = this.#element.isConnected ? "block" : "none";
    const { top, left, width, height } = this.#element.getBoundingClientRect();
    // Measured, since the page decides where its places count from: a body may have a position, and
    // a page in Hebrew has its scroll bar at the left.
    const box = this.#box.getBoundingClientRect();
    Object.assign(style, {
      top: `${Number.parseFloat(style.top) + top - box.top}px`,
      left: `${Number.parseFloat(style.left) + left - box.left}px`,
      width: `${width}px`,
      height: `${height}px`,
    });
  }

  remove(): void {
    this.#box.remove();
  }
}

function createDiv(css: string, text = ""): HTMLDivElement {
  const div = document.createElement("div");
  div.style.cssText = css;
  div.textContent = text;
  return div;
}
