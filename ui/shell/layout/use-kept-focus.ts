import { useEffect } from "react";

/** These may open a window, a calendar or a choice of files or colours, which takes the same right. */
const openers =
  "a, button, label, summary, [role=button], [role^=menuitem], [type=file], [type=color], [type^=date]";

/**
 * The browser keeps the app's page from taking the focus, but for some seconds after the user was in it: a field
 * that always wants the focus would then get what he types elsewhere. So that right ends when he comes back.
 */
export function useKeptFocus(): void {
  useEffect(() => {
    // Once is enough: the window needs the same right, as for a list of the agent's browser.
    let wasInFrame = false;
    const noteFrame = () => {
      wasInFrame ||= document.activeElement instanceof HTMLIFrameElement;
    };
    const endRights = ({ target }: Event) => {
      if (!wasInFrame || !navigator.userActivation.isActive) return;
      if (target instanceof Element && target.closest(openers)) return;
      // All frames lose it with this message, which nobody reads.
      const options: WindowPostMessageOptions & { delegate: string } = {
        targetOrigin: location.origin,
        delegate: "payment",
      };
      window.postMessage(null, options);
      wasInFrame = false;
    };
    addEventListener("blur", noteFrame);
    // At a click the page notices that it has lost the focus before we have it.
    addEventListener("pointerdown", endRights, true);
    addEventListener("focusin", endRights);
    return () => {
      removeEventListener("blur", noteFrame);
      removeEventListener("pointerdown", endRights, true);
      removeEventListener("focusin", endRights);
    };
  }, []);
}
