/*
 * Checks in a real browser that the iframe of an app survives the moves between `PreviewPlace` and
 * `KeptPreview`, and that it goes once another app is shown or its own is deleted.
 */
import { atom, createStore, useAtomValue } from "jotai";
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { EntityDisposalProvider, useEntityDisposal } from "#ui/base/services/entity-disposal.tsx";
import { renderInWindow } from "#ui/base/test-support/test-window.tsx";
import { previewedAppIdAtom, selectedAppIdAtom } from "#ui/base/state/selection.ts";
import "#ui/styles/base.css";
import { KeptPreview, PreviewPlace } from "./kept-preview.tsx";

/** Null where a page without a preview is open. */
const shownAppIdAtom = atom<number | null>(1);

/**
 * The key gives each app an iframe of its own. `allow-same-origin` lets the test reach into its
 * document.
 */
function App() {
  const appId = useAtomValue(previewedAppIdAtom);
  return (
    <iframe
      key={appId}
      title={`App ${appId}`}
      sandbox="allow-same-origin"
      srcDoc="<input aria-label='Name'>"
    />
  );
}

/**
 * One constant element, so `PreviewPlace` does not publish new children at each render.
 */
const app = <App />;

function Window() {
  const disposal = useEntityDisposal();
  const appId = useAtomValue(shownAppIdAtom);
  return (
    <>
      {appId === null ? "Letters" : <PreviewPlace appId={appId}>{app}</PreviewPlace>}
      <KeptPreview />
      <button onClick={() => disposal.disposeForApp(2)}>Delete</button>
    </>
  );
}

test("an app's page keeps what is typed in it until that of another app is shown", async () => {
  const store = createStore();
  await renderInWindow(
    () => (
      <EntityDisposalProvider>
        <Window />
      </EntityDisposalProvider>
    ),
    { store },
  );
  const frame = page.getByTitle("App 1");
  // Looked up anew at each call, since a reload would replace the document and its input.
  const field = () =>
    (frame.query() as HTMLIFrameElement | null)?.contentDocument?.querySelector("input");
  await expect.poll(field).toBeTruthy();
  // Set only as a property of the live element, so a reloaded page would come back with an empty
  // field.
  field()!.value = "Ada";

  // As in a project of documents.
  store.set(selectedAppIdAtom, 3);
  // Selecting app 3 must not replace app 1, which is the one previewed last.
  store.set(shownAppIdAtom, null);
  await expect.element(frame).not.toBeVisible();
  store.set(shownAppIdAtom, 1);
  await expect.element(frame).toBeVisible();
  expect(field()?.value).toBe("Ada");

  store.set(shownAppIdAtom, 2);
  await expect.element(page.getByTitle("App 2")).toBeVisible();
  expect(frame.query()).toBeNull();
  store.set(shownAppIdAtom, null);
  // App 2 is out of place but still kept at this point; its deletion is what removes it.
  await page.getByRole("button", { name: "Delete" }).click();
  await expect.element(page.getByTitle("App 2")).not.toBeInTheDocument();
});
