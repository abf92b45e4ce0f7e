const { top } = window;

/** The page of the preview, which may show this one in a frame of its own. */
function findShownPage(): Window {
  let page: Window = window;
  while (page.parent !== top) page = page.parent;
  return page;
}

function hasFocus(): boolean {
  try {
    return findShownPage().document.hasFocus();
  } catch {
    // The page around this one is of another origin.
    return true;
  }
}

/** The focus comes only after the first event of a press, in which some fields take it themselves. */
const isPressed = () => /^(pointer|mouse|touch)(down|start)$/.test(window.event?.type ?? "");

/**
 * The browser keeps a page from taking the focus, but for some seconds after the user was in it. Then a field
 * that always wants the focus would get what he writes about the page.
 */
export function leaveFocusToWindow(): void {
  const { focus } = HTMLElement.prototype;
  HTMLElement.prototype.focus = function (options) {
    if (hasFocus() || isPressed()) focus.call(this, options);
  };
  const focusWindow = window.focus.bind(window);
  window.focus = () => {
    if (hasFocus() || isPressed()) focusWindow();
  };
  const { showModal } = HTMLDialogElement.prototype;
  HTMLDialogElement.prototype.showModal = function () {
    // What is inert can't take the focus.
    const isInert = this.inert;
    this.inert ||= !(hasFocus() || isPressed());
    try {
      showModal.call(this);
    } finally {
      this.inert = isInert;
    }
  };
}
