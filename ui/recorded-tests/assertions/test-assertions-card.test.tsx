/*
 * Takes one card through its whole life in a single test: editing the plan, a failed approval, a
 * remount, a second approval, the follow-up turn and opening the generated file. The steps build
 * on one another, so their order matters. The host's answer to the approval is replaced midway,
 * which turns the same button press from a failure into a success.
 */
import { Fragment, type ReactNode, useState } from "react";
import { expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { testsContracts } from "#bridge/contracts/tests.ts";
import type { AssertionProposalPayload } from "#bridge/shared/recorder/records.ts";
import { isPreviewOpenAtom, previewModeAtom, selectedCodeFileAtom } from "#ui/base/state/panels.ts";
import { renderChat } from "#ui/transcript/test-support/render-chat.tsx";
import { TestChat } from "#ui/transcript/test-support/test-chat.ts";
import { TestAssertionsCard } from "./test-assertions-card.tsx";

/**
 * Flags of a check as the model delivers it; the last expectations tell it from a user's check by
 * needsCode.
 */
const proposed = { kind: "assertion", code: "code", needsCode: false, origin: "model" } as const;
const payload: AssertionProposalPayload = {
  version: 2,
  appId: 1,
  draft: { version: 1, draftId: "draft", authMode: "none", actions: [] },
  testTitle: "Opens",
  specPath: null,
  items: [
    { kind: "step", stepIndex: 0, text: "Open the app" },
    { ...proposed, id: "a", text: "Shows the title" },
    { ...proposed, id: "b", text: "Shows the logo" },
  ],
};

/** Renders its content anew, as when the user comes back from another chat. */
function ChatSwitch({ children }: { children: ReactNode }) {
  // The count serves as the key of the content, so each click unmounts the children and mounts new
  // ones. Component state is lost, while the store stays.
  const [visits, setVisits] = useState(0);
  return (
    <>
      <button type="button" onClick={() => setVisits(visits + 1)}>
        Leave and come back
      </button>
      <Fragment key={visits}>{children}</Fragment>
    </>
  );
}

test("the edited plan is approved, after a failure again, and a new turn runs the test", async () => {
  const chat = new TestChat();
  const content = JSON.stringify(payload);
  const card = (
    <ChatSwitch>
      <TestAssertionsCard properties={{ "proposal-id": "p" }} content={content} state="finished" />
    </ChatSwitch>
  );
  const { screen, store } = await renderChat(chat, card);
  const button = (name: string) => screen.getByRole("button", { name, exact: true });

  // The last remove button belongs to "Shows the logo", which leaves the step and "Shows the
  // title".
  await button("Remove this check").last().click();
  await button("Shows the title").click();
  // Escape throws the typed " not" away. The first Alt+ArrowUp moves the check from index 1 to 0,
  // and the second has nowhere to go and must change nothing.
  await userEvent.keyboard(" not{Escape}{Alt>}{ArrowUp}{ArrowUp}{/Alt}");
  // The step is now at index 1, so the new check comes last. It opens empty, and an empty check
  // blocks approval.
  await button("Add a check after step 1").click();
  await expect.element(button("Approve & generate")).toBeDisabled();
  await userEvent.keyboard("Is quiet {Enter}");

  chat.host.answer(testsContracts.applyTestAssertions, () =>
    Promise.reject(new Error("Disk full")),
  );
  await button("Approve & generate").click();
  await expect.element(screen.getByText("Disk full")).toBeVisible();
  // The edits must outlive both the failed request and the remount, or the next approval would
  // send the model's plan.
  await button("Leave and come back").click();
  const specPath = "e2e-tests/recorded-opens.spec.ts";
  chat.host.answer(testsContracts.applyTestAssertions, () => ({ specPath, appliedCount: 2 }));
  await button("Approve & generate").click();

  await expect.element(screen.getByText("Test generated with 2 checks.")).toBeVisible();
  // The last request is the one that succeeded. The moved check still has needsCode false, since a
  // cancelled edit doesn't count as one, and the trailing space of "Is quiet " is gone.
  expect(chat.host.take(testsContracts.applyTestAssertions).at(-1)).toMatchObject({
    proposalId: "p",
    items: [
      { text: "Shows the title", needsCode: false },
      { kind: "step" },
      { text: "Is quiet", needsCode: true, origin: "user" },
    ],
  });
  // No request waits for this proposal, so approval has to start a turn of its own. The array must
  // match in length too, so exactly one turn is expected.
  const turn = { prompt: expect.stringContaining(specPath), requestedChatMode: "local-agent" };
  await vi.waitFor(() => expect(chat.submitted()).toMatchObject([turn]));

  // Closed beforehand, so that the last expectation shows that the button opens the preview.
  store.set(isPreviewOpenAtom, false);
  await button("Open test file").click();
  expect(store.get(selectedCodeFileAtom)).toEqual({ path: specPath });
  expect([store.get(previewModeAtom), store.get(isPreviewOpenAtom)]).toEqual(["code", true]);
});
