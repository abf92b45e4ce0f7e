import { useEffect, useEffectEvent } from "react";

/**
 * An editor of a blank file takes the keyboard focus when it opens: who has just made the file types on in it,
 * and a blank there would press the button that made it. Nobody who writes elsewhere loses the focus.
 */
export function useFirstFocus(isBlank: () => boolean, takeFocus: () => void): void {
  const onOpened = useEffectEvent(() => {
    const { activeElement: focused } = document;
    // The dialog that asked for the file's name may still fade out, with the focus in its field.
    const isWriting =
      focused !== document.body && !focused?.matches("button, [role=treeitem], [data-closed] *");
    if (!isWriting && isBlank()) takeFocus();
  });
  useEffect(() => onOpened(), []);
}
