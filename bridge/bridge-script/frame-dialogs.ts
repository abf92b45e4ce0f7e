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

const mostHastyAnswers = 10;
const hastyMs = 2_000;

/**
 * Message boxes cover the whole window, too, but a page may ask without a click, and many in a row. So
 * they end when the user has closed one after the other at once, as somebody does who wants to get away.
 */
export function endMessageLoops(): void {
  let hastyAnswers = 0;
  const limit =
    <Args extends unknown[], Answer>(open: (...args: Args) => Answer, cancelled: Answer) =>
    (...args: Args): Answer => {
      if (isUserActive()) hastyAnswers = 0;
      if (hastyAnswers >= mostHastyAnswers) {
        console.warn("The page shows no more messages until the user clicks or types in it.");
        return cancelled;
      }
      const openedAt = performance.now();
      const answer = open.apply(window, args);
      hastyAnswers = performance.now() - openedAt < hastyMs ? hastyAnswers + 1 : 0;
      return answer;
    };
  window.alert = limit(window.alert, undefined);
  window.confirm = limit(window.confirm, false);
  window.prompt = limit(window.prompt, null);
}

/**
 * A server may ask for a password, in a dialog that covers the whole window. The browser tells the host
 * when the user has refused, but not for a script. Asked for once more, in a way that opens no dialog, it is
 * refused like a picture.
 */
export function reportRefusedScripts(): void {
  const asked = new Set<string>();
  const report = ({ target }: Event) => {
    if (!(target instanceof HTMLScriptElement) || !URL.canParse(target.src)) return;
    const { origin } = new URL(target.src);
    if (origin === location.origin || asked.has(origin)) return;
    asked.add(origin);
    fetch(target.src, { mode: "no-cors", credentials: "omit" }).catch(() => {});
  };
  addEventListener("error", report, { capture: true });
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
