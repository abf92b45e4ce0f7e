import type { MouseEvent } from "react";

/** For a bar beside an editor: a press on its buttons leaves the focus and the caret in the text. */
export const besideEditor = {
  onMouseDown(event: MouseEvent) {
    const { target, currentTarget } = event;
    // React also passes on what happens in the dialogs and menus of the bar.
    const isInBar = target instanceof Element && currentTarget.contains(target);
    if (isInBar && !target.closest("input, textarea")) event.preventDefault();
  },
};
