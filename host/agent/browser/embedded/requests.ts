/*
 * Answers a window's requests about browser sessions, from opening one to closing it. Apart from
 * opening, each handler first looks the session up by its id together with the sender, and only
 * then touches the view. Actions mark the session as led by the user, run on the view, and have
 * their failures turned into precondition errors.
 */
import { type BrowserAction, browserContracts } from "#bridge/contracts/browser.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { clamp } from "#bridge/shared/clamp.ts";
import { errorMessage, ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { EmbeddedView } from "#host/desktop/types.ts";
import { homePage, normalizeBrowserUrl } from "./addresses.ts";
import { type BrowserSessions, emitBrowserChanged, followPress } from "./sessions.ts";

const ok = { ok: true } as const;
/**
 * Gives whole numbers within the range: 0 becomes 1, 799.6 becomes 800 and 12000 becomes 10000.
 */
const sideLength = (length: number) => clamp(Math.round(length), 1, 10_000);

export function registerBrowserSessionHandlers(sessions: BrowserSessions): void {
  registerContractHandler(browserContracts.createSession, async ({ sender }, { profileId }) => {
    const { id, profile } = await sessions.open(sender, profileId);
    return { sessionId: id, profile, homePage: homePage() };
  });

  // The position is of no use here: the window draws the view into its own page.
  registerContractHandler(
    browserContracts.setBounds,
    ({ sender }, { sessionId, width, height }) => {
      const { view } = sessions.requireBrowserSession(sessionId, sender);
      view.setSize(sideLength(width), sideLength(height));
      return ok;
    },
  );

  registerContractHandler(browserContracts.setVisible, ({ sender }, { sessionId, visible }) => {
    const session = sessions.requireBrowserSession(sessionId, sender);
    session.view.setVisible(visible);
    // A panel that comes back does not know where the session has gone meanwhile.
    if (visible) emitBrowserChanged(session);
    return ok;
  });

  registerContractHandler(browserContracts.runAction, async ({ sender }, { sessionId, action }) => {
    const session = sessions.requireBrowserSession(sessionId, sender);
    const { view } = session;
    try {
      // Set before the action starts and without an end, so it holds however long a page takes.
      // Once runAction has returned its promise, followPress runs on success and failure alike.
      session.ledByUserUntil = Infinity;
      if (action.type === "navigate") sessions.noteEnteredAddress(normalizeBrowserUrl(action.url));
      await runAction(view, action).finally(() => followPress(session));
    } catch (error) {
      // Sites fail in the normal course of browsing, and their addresses belong in no report.
      throw new VelkrinStudioError(errorMessage(error), ErrorKind.Precondition, { cause: error });
    }
    // Read after the action, so it can differ from the address that was asked for.
    return { ...ok, url: view.url() };
  });

  registerContractHandler(browserContracts.closeSession, ({ sender }, { sessionId }) => {
    sessions.requireBrowserSession(sessionId, sender).view.close();
    return ok;
  });
}

function runAction(view: EmbeddedView, action: BrowserAction): Promise<void> {
  switch (action.type) {
    case "navigate":
      return view.load(normalizeBrowserUrl(action.url));
    case "click":
      return view.act("clickSelector", action.selector);
    case "fill":
      return view.act("fillSelector", action.selector, action.value);
    default:
      // The remaining types are named after methods of the view that need no arguments. A new type
      // without such a method fails the type check here.
      return view[action.type]();
  }
}
