import { postToPanel } from "../panel.ts";

/** The focus comes with the press, before the page's other events. */
const withPressMs = 500;

/** Tells when the page takes the focus by itself, as many apps do whenever they load. */
export function reportTakenFocus(): void {
  let pressedAt = -Infinity;
  const onPress = () => {
    pressedAt = performance.now();
  };
  window.addEventListener("pointerdown", onPress, { capture: true });
  window.addEventListener("focus", () => {
    if (performance.now() - pressedAt > withPressMs)
      postToPanel({ type: "morvint-page-took-focus" });
  });
}
