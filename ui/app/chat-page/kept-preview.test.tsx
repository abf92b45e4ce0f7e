import { atom, createStore, useAtomValue } from "jotai";
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { renderInWindow } from "#ui/base/test-support/test-window.tsx";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import "#ui/styles/base.css";
import { KeptPreview, PreviewPlace } from "./kept-preview.tsx";

const isAwayAtom = atom(false);
const app = <iframe title="App" sandbox="allow-same-origin" srcDoc="<input aria-label='Name'>" />;

function Window() {
  const isAway = useAtomValue(isAwayAtom);
  return (
    <>
      {isAway ? "Planner" : <PreviewPlace>{app}</PreviewPlace>}
      <KeptPreview />
    </>
  );
}

test("an app's page keeps what is typed in it until another app is selected elsewhere", async () => {
  const store = createStore();
  store.set(selectedAppIdAtom, 1);
  await renderInWindow(() => <Window />, { store });
  const frame = page.getByTitle("App");
  const field = () =>
    (frame.query() as HTMLIFrameElement | null)?.contentDocument?.querySelector("input");
  await expect.poll(field).toBeTruthy();
  field()!.value = "Ada";

  store.set(isAwayAtom, true);
  await expect.element(frame).not.toBeVisible();
  store.set(isAwayAtom, false);
  await expect.element(frame).toBeVisible();
  expect(field()?.value).toBe("Ada");

  store.set(isAwayAtom, true);
  store.set(selectedAppIdAtom, 2);
  await expect.element(frame).not.toBeInTheDocument();
  // The first app was not looked at since, so nothing may start it.
  store.set(selectedAppIdAtom, 1);
  await expect.element(page.getByText("Planner")).toBeVisible();
  expect(frame.query()).toBeNull();
});
