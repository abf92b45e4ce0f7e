import css from "../../styles/base.css?inline";

const poses = { hover: ":hover", press: ":active", focus: ":focus-visible" };

/** Makes `data-pose="hover"` (press, focus) count as that state; on an input, for its frame too. */
function withPoses(styles: string): string {
  return Object.entries(poses).reduce((posed, [pose, pseudo]) => {
    const mark = `[data-pose~=${pose}]`;
    const selector = new RegExp(`(?<!\\\\)${pseudo}(?![\\w-])`, "g");
    return posed.replace(selector, `:is(${pseudo}, ${mark}, :has(> input${mark}))`);
  }, styles);
}

const style = document.createElement("style");
style.textContent = withPoses(css);

/** Loads the styles of the product, in which a control can be shown as it looks when used. */
export const loadPosedStyles = (): void => document.head.append(style);

import.meta.hot?.accept("../../styles/base.css?inline", (next) => {
  if (next) style.textContent = withPoses(String(next["default"]));
});
