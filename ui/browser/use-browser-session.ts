/*
 * Starts a browser session under the "work" profile and keeps what a browser panel shows of it:
 * the page, the address, a status line and the elements that automation last reported. Addresses
 * come in through go, which notes the wanted one in loadingUrl and passes it to run; run does
 * nothing without a session. Two event streams feed the same state: changes of the session itself,
 * and the steps of automation tools, whose pages may be loaded here too. While loadingUrl is set,
 * it outranks the page that the session still names.
 */
import { useEffect, useEffectEvent, useRef, useState } from "react";
import type {
  BrowserAction,
  BrowserAutomationEvent,
  BrowserChangedEvent,
} from "#bridge/contracts/browser.ts";
import { browserHomePage } from "#bridge/shared/browser-addresses.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, verbatim } from "#ui/base/translations/translator.ts";
import { automationEventUrl, normalizeBrowserAddress } from "./addresses.ts";

/** The window's work session, and what the agent does in it. The session outlives this hook. */
export function useBrowserSession(recordVisit: (url: string, title?: string) => void) {
  const [session, setSession] = useState<BrowserChangedEvent | null>(null);
  const [homePage, setHomePage] = useState(browserHomePage);
  const [address, setAddress] = useState(browserHomePage);
  const [status, setStatus] = useState<Phrase | null>(null);
  // Hides the status while it is set. An action that succeeds or the next automation event clears
  // it.
  const [failure, setFailure] = useState<Phrase | null>(null);
  const [isAutomating, setIsAutomating] = useState(false);
  const [elements, setElements] = useState<NonNullable<BrowserAutomationEvent["elements"]>>([]);
  const [reopenings, setReopenings] = useState(0);
  const isClosing = useRef(false);
  // The address asked for but not yet reached. It lives in a ref because event handlers and a
  // finishing go must see its latest value at once, not that of a render.
  const loadingUrl = useRef<string | null>(null);
  const profilePath = useSettings().settings?.webAutomationProfilePath;

  useEffect(() => {
    // Turns false when the profile path changes, a reopening is asked for or the hook unmounts, so
    // that a late answer can't overwrite newer state. The check for closing comes before it, so a
    // session that arrives after the unmount is still ended.
    let isCurrent = true;
    ipcClient.browser.createSession({ profileId: "work" }).then(
      ({ sessionId, homePage: ownHomePage }) => {
        // The user has closed the panel while the browser was starting.
        if (isClosing.current) void endSession(sessionId);
        if (!isCurrent) return;
        setHomePage(ownHomePage);
        // Only the default gives way to the session's own home page. An address that go has set in
        // the meantime stays.
        setAddress((known) => (known === browserHomePage ? ownHomePage : known));
        const fresh = {
          sessionId,
          url: ownHomePage,
          title: String(phrase("home:browser.browserAutomation")),
          loading: true,
        };
        // Asking anew may give back the session already held. Then its present page is kept, not
        // replaced by the home page marked as loading.
        setSession((known) => (known?.sessionId === sessionId ? known : fresh));
      },
      (error: unknown) => {
        if (!isCurrent) return;
        setSession(null);
        setStatus(verbatim(errorMessage(error)));
      },
    );
    return () => {
      isCurrent = false;
    };
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- each asks for the session anew
  }, [profilePath, reopenings]);

  async function run(action: BrowserAction): Promise<void> {
    if (!session) return;
    try {
      const { url } = await ipcClient.browser.runAction({ sessionId: session.sessionId, action });
      setFailure(null);
      // An action that yields no address leaves the shown one, and the visits, as they are.
      if (!url) return;
      setAddress(url);
      recordVisit(url);
    } catch (error) {
      setFailure(verbatim(errorMessage(error)));
    }
  }

  async function go(text: string): Promise<void> {
    const url = normalizeBrowserAddress(text, homePage);
    // Noted before the check for a session, so that it survives the wait for one.
    loadingUrl.current = url;
    setAddress(url);
    // Else the session goes there as soon as the browser has started.
    if (!session) return;
    await run({ type: "navigate", url });
    // This also happens after a failed navigation, since run catches its errors. If go was called
    // for page B while page A was loading, the end of A finds B here and leaves it.
    if (loadingUrl.current === url) loadingUrl.current = null;
  }
  const goWhereAsked = useEffectEvent(() => {
    if (loadingUrl.current) void go(loadingUrl.current);
  });
  const sessionId = session?.sessionId;
  // Depends on the id and not on the session, which is a new object with each change event. Thus a
  // waiting address is loaded once a session appears or is replaced, not on every event.
  useEffect(() => {
    if (sessionId) goWhereAsked();
  }, [sessionId]);

  const onChanged = useEffectEvent((event: BrowserChangedEvent) => {
    if (event.sessionId === session?.sessionId) setSession(event);
    // Until the page that was asked for arrives, events still name the one before it.
    const isFormer = !session || event.url === session.url;
    // With the session on page A and B asked for, an event naming A is skipped, while one naming B
    // passes. The comparison uses the session as last rendered, so the update just above does not
    // affect it.
    if (!event.url || (loadingUrl.current && isFormer)) return;
    setAddress(event.url);
    recordVisit(event.url, event.title);
  });
  useEffect(() => ipcClient.events.browser.onChanged(onChanged), []);

  const onAutomation = useEffectEvent((event: BrowserAutomationEvent) => {
    setIsAutomating(event.phase === "started");
    setStatus(automationStatus(event));
    setFailure(null);
    if (event.elements) setElements(event.elements);
    const url = automationEventUrl(event);
    // A failed step shows its message but moves neither the address nor the page.
    if (!url || event.phase === "failed") return;
    setAddress(url);
    // The embedded tools work in this very page: to load it again would undo what they did.
    const isMirrored = !event.tool.startsWith("browser_");
    // Compared with the page on its way before the one shown, so that several events about one
    // page load it only once.
    if (isMirrored && url !== (loadingUrl.current ?? session?.url)) void go(url);
  });
  useEffect(() => ipcClient.events.browser.onAutomation(onAutomation), []);

  return {
    session,
    homePage,
    address,
    status: failure ?? status,
    isAutomating,
    elements,
    run,
    go,
    /** For a session that has ended by itself: its page closed, or its browser died. */
    reopen() {
      // The number itself means nothing: a change of it makes the effect above ask for a session
      // again.
      if (!isClosing.current) setReopenings((count) => count + 1);
    },
    async close(): Promise<void> {
      // Set before anything is awaited and never reset. If the session is still starting, there is
      // nothing to end here, and the handler of createSession ends it on arrival.
      isClosing.current = true;
      if (session) await endSession(session.sessionId);
    },
  };
}

/**
 * Failures are swallowed, so closing a session that is already gone neither rejects close nor
 * leaves an unhandled rejection.
 */
const endSession = (sessionId: string) =>
  ipcClient.browser.closeSession({ sessionId }).catch(() => {});

function automationStatus({ phase, tool, message }: BrowserAutomationEvent): Phrase {
  if (phase === "failed")
    return message ? verbatim(message) : phrase("home:browser.failed", { tool });
  // For example, "browser_click" is shown as "browser click".
  const name = tool.replaceAll("_", " ");
  return phase === "started"
    ? phrase("home:browser.running", { name })
    : phrase("home:browser.completed", { name });
}
