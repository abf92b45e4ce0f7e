/*
 * Sends the hook messages in the name of the iframe's page and checks the question that the user
 * sees, then the answer that is posted back. The hook keeps the last message it accepted, and the
 * toast follows from that and from whether an older version is shown. The steps build on each
 * other: the question has to come back after the older version is left, without being sent again.
 */
import { atom, useAtomValue, useSetAtom } from "jotai";
import { expect, test, vi } from "vitest";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { previewIframeElementAtom } from "#ui/shared/preview/state.ts";
import { useLostEntries } from "./use-lost-entries.ts";

const isLookingAtom = atom(false);

function Frame() {
  useLostEntries(useAtomValue(isLookingAtom));
  return (
    <iframe title="App" sandbox="allow-same-origin" ref={useSetAtom(previewIframeElementAtom)} />
  );
}

test("the user is asked whether he wants the named entry back, until it is there again", async () => {
  const { screen, store } = await renderWithToasts(() => <Frame />);
  const page = (screen.getByTitle("App").element() as HTMLIFrameElement).contentWindow!;
  const post = vi.spyOn(page, "postMessage");
  // Without `isLacking` the message carries no question, which is how the page withdraws one that
  // is still open.
  const say = (isLacking: boolean, example = "", isOtherForm = false) => {
    const question = isLacking ? { copy: 7, example, isOtherForm } : undefined;
    const data = { type: "morvint-page-lacks-entries", question };
    dispatchEvent(new MessageEvent("message", { source: page, data }));
  };
  const question = screen.getByRole("group");
  say(true, "Anna Berg");
  await expect
    .element(question)
    .toHaveTextContent(
      "Entries that you had saved in the app are gone, such as “Anna Berg”. Do you want them back?",
    );
  // An older version that he looks at may know none of them.
  store.set(isLookingAtom, true);
  await expect.element(question).not.toBeInTheDocument();
  // Ignored, since the hook takes no message while an older version is shown. The question about
  // Anna Berg is still the stored one when the user comes back.
  say(true, "Old");
  store.set(isLookingAtom, false);
  await expect.element(screen.getByText(/Anna Berg/)).toBeInTheDocument();
  say(false);
  await expect.element(question).not.toBeInTheDocument();
  say(true, "Anna Berg", true);
  await expect.element(screen.getByText(/two forms.* has “Anna Berg”/)).toBeInTheDocument();
  // Without `exact`, the name would also match a button that merely contains these letters.
  await screen.getByRole("button", { name: "No", exact: true }).click();
  // The copy comes from the question itself, so the answer refers to the one that the user was
  // asked about.
  const answer = { type: "morvint-answer-lost-entries", copy: 7, isWanted: false };
  expect(post.mock.lastCall?.[0]).toEqual(answer);
});
