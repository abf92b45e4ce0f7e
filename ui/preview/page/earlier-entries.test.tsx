/*
 * Plays the page inside the preview: messages are dispatched on the window with the iframe's
 * `contentWindow` as their source, and a spy on that window's `postMessage` records what
 * `EarlierEntries` sends back. A single scenario runs against one store, so each step starts from
 * the notice, dialog and offers that the step before has left. Between the messages, the atoms for
 * the selected project, the older version and the open dialog are set directly.
 */
import { atom, useAtomValue, useSetAtom } from "jotai";
import { expect, test, vi } from "vitest";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { areEarlierEntriesOpenAtom, previewIframeElementAtom } from "#ui/shared/preview/state.ts";
import { EarlierEntries } from "./earlier-entries.tsx";

const isLookingAtom = atom(false);

function Frame() {
  return (
    <>
      <iframe title="App" sandbox="allow-same-origin" ref={useSetAtom(previewIframeElementAtom)} />
      <EarlierEntries isLooking={useAtomValue(isLookingAtom)} />
    </>
  );
}

test("the user is offered what changed code may not show, and brings a list back", async () => {
  const { screen, store } = await renderWithToasts(() => <Frame />);
  const page = (screen.getByTitle("App").element() as HTMLIFrameElement).contentWindow!;
  const post = vi.spyOn(page, "postMessage");
  // `dispatchEvent` runs the listeners before it returns, whereas a real `postMessage` from the
  // frame would arrive in a later task.
  const say = (data: object) => dispatchEvent(new MessageEvent("message", { source: page, data }));
  const list = (example: string) => ({ copy: 7, name: "customers", example });
  const tell = (...examples: string[]) =>
    say({ type: "morvint-page-lacks-entries", copies: examples.map(list) });
  // The notice and the dialog render the same rows, so both post this. The example is left out:
  // `copy` and `name` identify a list.
  const wanted = { type: "morvint-bring-copy-back", copy: 7, name: "customers" };
  const notice = screen.getByText("Anna Berg");
  tell("Anna Berg");
  await expect.element(notice).toBeInTheDocument();
  // In another project, they would seem to be missing there.
  store.set(selectedAppIdAtom, 5);
  await expect.element(notice).not.toBeInTheDocument();
  // The switch took down the toast but left the offers in the component's state, so the notice
  // returns without a new message from the page.
  store.set(selectedAppIdAtom, null);
  await expect.element(notice).toBeInTheDocument();
  // An older version that he looks at may know none of them.
  store.set(isLookingAtom, true);
  await expect.element(notice).not.toBeInTheDocument();
  // This is dropped while an older version is shown. Had it replaced the offers, the notice would
  // come back with "Old" in place of the name below.
  tell("Old");
  store.set(isLookingAtom, false);
  await expect.element(notice).toBeInTheDocument();
  tell();
  await expect.element(notice).not.toBeInTheDocument();
  tell("Anna Berg");
  await screen.getByRole("button", { name: "Bring back" }).click();
  expect(post.mock.lastCall?.[0]).toEqual(wanted);
  await screen.getByRole("button", { name: "Earlier Entries" }).click();
  say({ type: "morvint-page-has-copies", copies: [list("Ben Ott")] });
  // Bringing a list back from the notice doesn't close it, so a button of this name is still there
  // behind the dialog. Hence the search within the dialog.
  const button = screen.getByRole("dialog").getByRole("button", { name: "Bring back" });
  await expect.element(button).toBeInTheDocument();
  post.mockClear();
  (button.element() as HTMLElement).click();
  expect(post.mock.lastCall?.[0]).toEqual(wanted);
  await expect.element(button).not.toBeInTheDocument();
  // The next list has what this has replaced.
  store.set(areEarlierEntriesOpenAtom, true);
  // Closing the dialog has emptied its lists, so the row of Ben Ott doesn't reappear while the
  // page is asked anew.
  await expect.element(screen.getByText("Loading...")).toBeInTheDocument();
  await expect.poll(() => post.mock.lastCall?.[0]).toEqual({ type: "morvint-list-copies" });
  store.set(areEarlierEntriesOpenAtom, false);
  // It has a button of this name, too.
  await expect.element(screen.getByRole("dialog")).not.toBeInTheDocument();
  await screen.getByRole("button", { name: "Close" }).click();
  await expect.element(notice).not.toBeInTheDocument();
  expect(post.mock.lastCall?.[0]).toEqual({ type: "morvint-user-knows-losses" });
});
