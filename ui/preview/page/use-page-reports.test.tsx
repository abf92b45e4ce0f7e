/*
 * Runs `usePageReports` in small components within the real preview providers and a test host, and
 * plays the page by dispatching messages whose source is the iframe's window. What the hook makes
 * of them is read where it comes out: in the preview's state, in the console's entries, in the
 * intents that reach the host, or in the callback for a flood. Where time matters, just the timers
 * in question are faked, so that rendering and the remaining waits go on by themselves.
 */
import { useSetAtom } from "jotai";
import { type FunctionComponent, useState, useSyncExternalStore } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { RemoteMachineProvider } from "#ui/machines/remote-machine-provider.ts";
import { useAppRunRemoteManager } from "#ui/shared/app-run/provider.ts";
import { TestRunHost } from "#ui/shared/app-run/test-support/test-run-host.ts";
import { usePreviewIframe } from "#ui/shared/preview/frame/provider.ts";
import { nextFrame } from "#ui/shared/message-list.ts";
import { PreviewProviders } from "#ui/shared/preview/providers.tsx";
import { previewIframeElementAtom } from "#ui/shared/preview/state.ts";
import { usePageReports } from "./use-page-reports.ts";

function Page() {
  usePageReports(1, "http://localhost:1/", () => {});
  return "The page";
}

/**
 * Reads the error outside of `Page`, so it can still show one after `Page` is unmounted. The
 * button's text is either `Page` or "No page", and a click on it leaves the page or returns to it.
 */
function Preview() {
  const [isShown, setShown] = useState(true);
  const { state } = usePreviewIframe(1);
  return (
    <>
      <button onClick={() => setShown(!isShown)}>{isShown ? <Page /> : "No page"}</button>
      <p role="status">{state.error?.message}</p>
    </>
  );
}

/**
 * A test that wants to read the intents passes a host of its own; the others get a new one per
 * call.
 */
const renderPreview = (Content: FunctionComponent, host = new TestRunHost()) =>
  renderWithToasts(() => (
    <RemoteMachineProvider connection={host}>
      <PreviewProviders>
        <Content />
      </PreviewProviders>
    </RemoteMachineProvider>
  ));

test("the server's silence is told while its page is shown, and not after the page was left", async () => {
  // Animation frames stay real, so React can render and the loop at the end can wait while the
  // clock is moved by hand.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const { screen } = await renderPreview(Preview);
  const status = screen.getByRole("status");
  // Leaves the page before its time is up. The minute that follows would bring the error if the
  // wait outlived the page.
  await screen.getByText("The page").click();
  vi.advanceTimersByTime(60_000);
  await screen.getByText("No page").click();
  expect(status.element().textContent).toBe("");
  // The second click has mounted the page anew, which starts a new wait. This time it runs out
  // with the page still shown.
  vi.advanceTimersByTime(60_000);
  while (!status.element().textContent) await nextFrame();
  expect(status.element().textContent).toContain("has not sent its page");
});

test("the log, which the agent reads, tells that a stuck page responds again", async () => {
  // `setTimeout` stays real: `usePageLog` gathers lines for a batch with it, and the log would
  // stay empty if it stood still.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  function Frame() {
    const { previewConsole } = useAppRunRemoteManager();
    const entries = useSyncExternalStore(
      (listener) => previewConsole.subscribeKey(1, listener),
      () => previewConsole.getSnapshot(1),
    );
    return (
      <>
        <iframe title="App" sandbox="" ref={useSetAtom(previewIframeElementAtom)} />
        <p role="log">{entries.map(({ message }) => message).join(" ")}</p>
        <Page />
      </>
    );
  }
  const { screen } = await renderPreview(Frame);
  const frame = screen.getByTitle("App").element() as HTMLIFrameElement;
  const say = (data: object) =>
    dispatchEvent(new MessageEvent("message", { source: frame.contentWindow, data }));
  say({ type: "velkrin-studio-document-loaded", payload: { newUrl: "http://localhost:1/" } });
  // A minute passes in which the page answers nothing, so it counts as stuck. The message after it
  // is the sign of life that brings the second line of the log.
  vi.advanceTimersByTime(60_000);
  say({ type: "morvint-page-responds" });

  // The user prints in a window that the page has opened, which stops the page, too.
  frame.focus();
  // With the iframe as the active element and the document without focus, things look as they do
  // when a window opened by the page has taken the focus.
  vi.spyOn(document, "hasFocus").mockReturnValue(false);
  vi.advanceTimersByTime(60_000);
  await expect
    .element(screen.getByRole("log"))
    .toHaveTextContent("The page has stopped responding. The page responds again.");
});

test("a server starts again for a module that it lacks, but only once for one that stays lost", async () => {
  const Frame = () => (
    <>
      <iframe title="App" sandbox="" ref={useSetAtom(previewIframeElementAtom)} />
      <Page />
    </>
  );
  const host = new TestRunHost();
  const { screen } = await renderPreview(Frame, host);
  const { contentWindow: source } = screen.getByTitle("App").element() as HTMLIFrameElement;
  // Gives the message three frames to take effect, then returns the number of restarts since the
  // test began, not just those that this message caused.
  const say = async (data: object) => {
    dispatchEvent(new MessageEvent("message", { source, data }));
    for (let frame = 0; frame < 3; frame++) await nextFrame();
    return host.intents().filter(({ type }) => type === "RESTART").length;
  };
  const payload = { message: "Failed to load /List.tsx", file: "", frame: "" };
  const lacksModule = { type: "morvint-page-needs-restart", payload };
  // The elements are evaluated in order, so the second report is sent after the first was dealt
  // with. The total stays at 1: the same loss doesn't restart the server twice in a row.
  expect([await say(lacksModule), await say(lacksModule)]).toEqual([1, 1]);
  // A page that takes updates has loaded, so a later loss counts as a new one and the total rises
  // to 2.
  await say({ type: "morvint-page-takes-updates" });
  expect(await say(lacksModule)).toBe(2);
});

test("the preview tells where a link of the app has led, whatever the page there says", async () => {
  function Frame() {
    const { otherSite, error } = usePreviewIframe(1).state;
    const { onLoad } = usePageReports(1, "http://localhost:1/", () => {});
    return (
      <>
        <iframe title="App" sandbox="" ref={useSetAtom(previewIframeElementAtom)} />
        <button onClick={onLoad}>Load</button>
        <p role="status">{error?.message ?? otherSite ?? "the app"}</p>
      </>
    );
  }
  const { screen } = await renderPreview(Frame);
  const { contentWindow: source } = screen.getByTitle("App").element() as HTMLIFrameElement;
  // The `origin` inside the data names the app each time, as a page could write there what it
  // likes. The one of the event is set by the browser for real messages, and the test expects the
  // preview to go by that.
  const begin = (origin: string) => {
    const data = { type: "morvint-page-begins", origin: "http://localhost:1" };
    dispatchEvent(new MessageEvent("message", { source, origin, data }));
  };
  // The beginning comes before the load, which is then judged by it. The second load below has no
  // beginning of its own and is therefore taken for a page that the browser refused to show.
  begin("https://other.test");
  await screen.getByText("Load").click();
  await expect.element(screen.getByRole("status")).toHaveTextContent("other.test");
  // The browser shows an error of its own, and no page begins.
  await screen.getByText("Load").click();
  await expect
    .element(screen.getByRole("status"))
    .toHaveTextContent(
      "A link has led to a page that can't be shown inside the preview. Many sites allow it only in a tab of their own.",
    );
  // "the app" appears when neither an error nor another site is set, so this also checks that
  // returning clears both.
  begin("http://localhost:1");
  await screen.getByText("Load").click();
  await expect.element(screen.getByRole("status")).toHaveTextContent("the app");
});

test("a page that sends messages without end is ended", async () => {
  const onFlood = vi.fn();
  function Frame() {
    const { error } = usePreviewIframe(1).state;
    usePageReports(1, "http://localhost:1/", onFlood);
    return (
      <>
        <iframe title="App" sandbox="" ref={useSetAtom(previewIframeElementAtom)} />
        <p role="status">{error?.message}</p>
      </>
    );
  }
  const { screen } = await renderPreview(Frame);
  const page = (screen.getByTitle("App").element() as HTMLIFrameElement).contentWindow;
  // `useMessageFlood` acts on the 5,000th message within one second of the clock. If the loop runs
  // across the edge of a second, one of the two parts still has at least 6,000 of the 12,000
  // messages.
  const flood = (source: Window | null) => {
    for (let at = 0; at < 12_000; at++) dispatchEvent(new MessageEvent("message", { source }));
  };
  // This window contains the page and is not within it: going up from it through its parents
  // doesn't lead to the iframe, so its messages aren't counted.
  flood(window);
  expect(onFlood).not.toHaveBeenCalled();
  flood(page);
  // No number of calls is checked, since a loop that crosses into another second can reach the
  // limit once in each.
  expect(onFlood).toHaveBeenCalled();
  await expect
    .element(screen.getByRole("status"))
    .toHaveTextContent("The page has stopped responding.");
});
