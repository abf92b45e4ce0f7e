/// <reference lib="dom" />

const printing = /^print$/i;

/**
 * The browser's print dialog covers the whole window. A page that prints in a loop would lock the user
 * out, so it may print only where it could also open a window: just after he has clicked or typed in it.
 */
export function printOnlyForUser(): void {
  const print = window.print.bind(window);
  window.print = () => {
    if (isUserActive()) print();
    else console.warn("print() does nothing here without a click or a key of the user.");
  };
  const { execCommand } = Document.prototype;
  Document.prototype.execCommand = function (command, ...args) {
    return (!printing.test(command) || isUserActive()) && execCommand.call(this, command, ...args);
  };
}

/** Many pages print a hidden frame, in which nobody clicks. */
function isUserActive(page: Window = window): boolean {
  try {
    if (page.navigator.userActivation.isActive) return true;
    return page !== page.parent && isUserActive(page.parent);
  } catch {
    // The page around this one belongs to somebody else.
    return false;
  }
}
