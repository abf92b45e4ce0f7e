import { toStyleProperties } from "#bridge/shared/preview-page/style-properties.ts";
import type { ComponentStyles } from "#bridge/shared/preview-page/messages.ts";

export function readStyles(element: Element): ComponentStyles {
  const css = getComputedStyle(element);
  const sides = (property: "margin" | "padding") => ({
    top: css[`${property}Top`],
    right: css[`${property}Right`],
    bottom: css[`${property}Bottom`],
    left: css[`${property}Left`],
  });
  const { backgroundColor, fontSize, fontWeight, fontFamily, color } = css;
  return {
    margin: sides("margin"),
    padding: sides("padding"),
    border: { width: css.borderWidth, radius: css.borderRadius, color: css.borderColor },
    backgroundColor,
    text: { fontSize, lineHeight: growingLineHeight(element), fontWeight, fontFamily, color },
  };
}

/**
 * Larger letters overlap where the lines keep a height in pixels, as with Tailwind's "text-4xl". This
 * is that height as a share of the letters. A line of twice their height centres them in a button.
 */
function growingLineHeight(element: Element): string | undefined {
  const height = element.computedStyleMap().get("line-height");
  if (!(height instanceof CSSUnitValue) || height.unit !== "px") return undefined;
  const share = height.value / Number.parseFloat(getComputedStyle(element).fontSize);
  return share < 2 ? String(Math.round(share * 100) / 100) : undefined;
}

/** Sets what the change holds as inline styles, and removes nothing. */
export function applyStyles(element: HTMLElement, styles: ComponentStyles): void {
  Object.assign(element.style, toStyleProperties(styles));
}
