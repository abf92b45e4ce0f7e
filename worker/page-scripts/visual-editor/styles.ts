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
    text: { fontSize, fontWeight, fontFamily, color },
  };
}

/** Sets what the change holds as inline styles, and removes nothing. */
export function applyStyles(element: HTMLElement, styles: ComponentStyles): void {
  Object.assign(element.style, toStyleProperties(styles));
}
