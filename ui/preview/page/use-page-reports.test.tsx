import { useState } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { RemoteMachineProvider } from "#ui/machines/remote-machine-provider.ts";
import { TestRunHost } from "#ui/shared/app-run/test-support/test-run-host.ts";
import { usePreviewIframe } from "#ui/shared/preview/frame/provider.ts";
import { nextFrame } from "#ui/shared/message-list.ts";
import { PreviewProviders } from "#ui/shared/preview/providers.tsx";
import { usePageReports } from "./use-page-reports.ts";

function Page() {
  usePageReports(1, "http://localhost:1/");
  return "The page";
}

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

test("the server's silence is told while its page is shown, and not after the page was left", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const runs = new TestRunHost();
  const { screen } = await renderWithToasts(() => (
    <RemoteMachineProvider connection={runs}>
      <PreviewProviders>
        <Preview />
      </PreviewProviders>
    </RemoteMachineProvider>
  ));
  const status = screen.getByRole("status");
  await screen.getByText("The page").click();
  vi.advanceTimersByTime(60_000);
  await screen.getByText("No page").click();
  expect(status.element().textContent).toBe("");
  vi.advanceTimersByTime(60_000);
  while (!status.element().textContent) await nextFrame();
  expect(status.element().textContent).toContain("has not sent its page");
});
