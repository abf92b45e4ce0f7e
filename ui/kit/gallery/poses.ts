import css from "../../styles/base.css?inline";

const poses = { hover: ":hover", press: ":active", focus: ":focus-visible" };

/**
 * Loads the styles so that `data-pose="hover"` (press, focus) shows a control as it looks then. On an
 * input the pose holds for the frame around it too.
 */
export function loadPosedStyles(): void {
  let posed = css;
  for (const [pose, pseudo] of Object.entries(poses)) {
    const mark = `[data-pose~=${pose}]`;
    posed = posed.replace(
      new RegExp(`(?<!\\\\)${pseudo}(?![\\w-])`, "g"),
      `:is(${pseudo}, ${mark}, :has(> input${mark}))`,
    );
  }
  const style = document.createElement("style");
  style.textContent = posed;
  document.head.append(style);
}
