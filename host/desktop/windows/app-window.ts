import type { ProtocolClient, ProtocolSession } from "../browser/protocol-client.ts";
import { appWindowOrigin } from "../server/access.ts";
import { followFrames } from "./frames.ts";
import type { PasswordQuestions } from "./password-questions.ts";

interface AppWindow {
  /** Of the window's page. */
  id: string;
  session: ProtocolSession;
  appOrigin: string;
  passwords: PasswordQuestions;
}

/** What runs in the app's page, so that it finds a window of its own. */
const pageScript = `if (parent === top && top !== window) {
  const tell = (message) => top.postMessage(message, ${JSON.stringify(appWindowOrigin)});
  close = () => tell({ isClosed: true });
  const follow = () => tell({ title: document.title, url: location.href });
  new MutationObserver(follow).observe(document, { subtree: true, childList: true, characterData: true });
  navigation.addEventListener("currententrychange", follow);
  follow();
}`;

/**
 * The browser keeps what a page stores apart by the site of the whole window. In a window that a
 * previewed app opens, its pages would miss all that the preview has stored. So they are shown in a
 * frame there too, below a page of the same site as ours. Pages of others get the window itself.
 *
 * Call this while the new window waits; what it sends takes effect before the window goes on.
 */
export async function showAppInFrame(
  browser: ProtocolClient,
  { id, session, appOrigin, passwords }: AppWindow,
): Promise<void> {
  let hasOurPage = false;
  let appFrame: string | undefined;
  const isOfApp = (url: string) => URL.parse(url)?.origin === appOrigin;

  const guard = (one: ProtocolSession) => {
    one.on("Fetch.requestPaused", ({ requestId, request, frameId }) => {
      const url = request.url + (request.urlFragment ?? "");
      const isElsewhere = request.method === "GET" && isOfApp(url) === (frameId === id);
      let answer: Promise<unknown>;
      if (isElsewhere && frameId === id) {
        const responseHeaders = [{ name: "Location", value: `${appWindowOrigin}/#${url}` }];
        answer = one.send("Fetch.fulfillRequest", {
          requestId,
          responseCode: 302,
          responseHeaders,
        });
      } else if (isElsewhere && frameId === appFrame) {
        // Most sites refuse to be shown in a frame, such as those where the user signs in.
        const expression = `location.replace(${JSON.stringify(url)})`;
        session.send("Runtime.evaluate", { expression }).catch(() => {});
        answer = one.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      } else answer = one.send("Fetch.continueRequest", { requestId });
      // The page may have gone elsewhere meanwhile.
      answer.catch(() => {});
    });
    return one.send("Fetch.enable", { patterns: [{ urlPattern: "*", resourceType: "Document" }] });
  };
  session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.id !== id) return;
    hasOurPage = frame.url.startsWith(`${appWindowOrigin}/`);
    appFrame = undefined;
  });
  session.on("Page.frameAttached", ({ frameId, parentFrameId }) => {
    if (!hasOurPage || parentFrameId !== id) return;
    appFrame = frameId;
    passwords.allowPage(frameId);
  });
  // Only before the frame has shown a page: then it gets a session of its own.
  session.on("Page.downloadWillBegin", ({ frameId }) => {
    if (frameId === appFrame) browser.send("Target.closeTarget", { targetId: id }).catch(() => {});
  });
  await Promise.all([
    session.send("Page.enable"),
    guard(session),
    followFrames(browser, session, (frame) =>
      Promise.all([
        guard(frame),
        frame.send("Page.enable"),
        frame.send("Page.addScriptToEvaluateOnNewDocument", { source: pageScript }),
        passwords.follow(frame),
      ]),
    ),
  ]);
}
