/*
 * Drives the plan panel in a browser, with a test chat that answers for the host. The tests open
 * the panel through openPanel and then act by pointer and keyboard, or change the state behind it:
 * rewrite stores another plan, machines.change moves the hand-off and publishStream reports on a
 * turn. What the panel sends is read back from chat.machines.dispatched and chat.submitted.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { planContracts, type PlanRecord } from "#bridge/contracts/plan.ts";
import type { ChatTurnCompletion } from "#bridge/shared/chat-turns/chat-stream.ts";
import { hashPlan, planHandoffWindowMachine } from "#bridge/shared/machines/plan-handoff.ts";
import { remoteProtocolVersion } from "#bridge/shared/remote-protocol/records.ts";
import { previewModeAtom } from "#ui/base/state/panels.ts";
import { addPlanAnnotation, planAnnotationsAtom, planStateAtom } from "#ui/base/state/plans.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { renderChat } from "#ui/transcript/test-support/render-chat.tsx";
import { TestChat } from "#ui/transcript/test-support/test-chat.ts";
import { PlanPanel } from "./plan-panel.tsx";

/**
 * Lays the given fields over an empty draft, while null makes the host answer that it has no plan.
 * A chat that is passed in can hold comments before the first render.
 */
async function openPanel(saved: Partial<PlanRecord> | null, chat = new TestChat()) {
  const { appId, chatId, host, store } = chat;
  const record = {
    id: "p",
    appId,
    chatId,
    title: "",
    summary: null,
    content: "",
    status: "draft" as const,
    createdAt: "",
    updatedAt: "",
  };
  host.answer(planContracts.getPlanForChat, () => saved && { ...record, ...saved });
  // The panel gives way to the preview only from the mode "plan", so the switch has to start from
  // here.
  store.set(previewModeAtom, "plan");
  const { screen } = await renderChat(chat, <PlanPanel />);
  // Changes the plan in the window alone. The host goes on answering with the saved one, so the
  // two differ from then on.
  const rewrite = (content: string) =>
    store.set(planStateAtom, { plansByChatId: new Map([[chatId, { title: "", content }]]) });
  return {
    chat,
    screen,
    store,
    rewrite,
    // Exact also means case-sensitive, which tells "Add comment", the offer beside a selection,
    // from "Add Comment", which saves the text.
    button: (name: string) => screen.getByRole("button", { name, exact: true }),
  };
}

test("gives way to the preview only when the host has no plan either", async () => {
  const saved = await openPanel({ content: "Step one", status: "accepted" });
  await expect
    .element(saved.screen.getByRole("heading", { name: "Implementation Plan" }))
    .toBeVisible();
  await expect.element(saved.screen.getByText("Plan accepted")).toBeVisible();
  expect(saved.store.get(previewModeAtom)).toBe("plan");
  // The host still has "Step one" as accepted. As the contents no longer match, that status
  // doesn't count for the new plan.
  saved.rewrite("Step two");
  await expect.element(saved.button("Accept plan and continue here")).toBeVisible();

  const { store } = await openPanel(null);
  await vi.waitFor(() => expect(store.get(previewModeAtom)).toBe("preview"));
});

test("a comment is added, opened by keyboard, edited and deleted", async () => {
  const { screen, button } = await openPanel({ content: "Use **cookies** for sessions" });
  // A double click selects the one word, which stands in a text node of its own because it is
  // bold.
  await screen.getByText("cookies").dblClick();
  await button("Add comment").click();
  await expect.element(button("Add Comment")).toBeDisabled();
  // Control and Enter save without the button. The leading space is dropped, as the text
  // "cookiesWhy?" shows further down.
  await userEvent.keyboard(" Why? {Control>}{Enter}{/Control}");

  const mark = button("View comment for cookies");
  await expect.element(mark).toBeVisible();
  mark.element().focus();
  await userEvent.keyboard("{Enter}");
  const popover = screen.getByRole("dialog", { name: "Comment on selected text" });
  // Focus moves into the popover when it opens and back to the mark when it closes, so that the
  // keyboard user keeps his place.
  await expect.element(button("Edit comment")).toHaveFocus();
  await userEvent.keyboard("{Escape}");
  await expect.element(mark).toHaveFocus();

  await mark.click();
  await button("Edit comment").click();
  // This Escape ends only the editing. The popover stays open with the former comment.
  await userEvent.keyboard("discarded{Escape}");
  await expect.element(popover).toHaveTextContent("cookiesWhy?");
  await button("Edit comment").click();
  await screen.getByRole("textbox").fill("Use tokens");
  await button("Save").click();
  await expect.element(popover).toHaveTextContent("cookiesUse tokens");
  await button("Delete comment").click();
  await expect.element(popover).not.toBeInTheDocument();
  await expect.element(mark).not.toBeInTheDocument();
});

test("who accepts the plan accepts it with his comments, also with one that he still writes", async () => {
  const { chat, screen, button } = await openPanel({ content: "Use **cookies**" });
  await screen.getByText("cookies").dblClick();
  await button("Add comment").click();
  await userEvent.keyboard("Use tokens");
  // Nobody has pressed "Add Comment", so the text is still in the composer at this moment and has
  // to be saved by the way.
  await button("Accept plan and continue here").click();
  await vi.waitFor(() =>
    expect(chat.machines.dispatched).toMatchObject([{ encodedEvent: { type: "ACCEPT" } }]),
  );
  const plan =
    "Use **cookies**\n\n## Comments\n\nWhere they differ from the plan above, they hold.";
  const comment = "**Comment 1:**\n> cookies\n\nUse tokens";
  // Fields that aren't named here are ignored, but the length of the array is not: a second
  // dispatch would fail the test.
  expect(chat.machines.dispatched).toMatchObject([
    { encodedEvent: { intent: { plan: { content: `${plan}\n\n${comment}` } } } },
  ]);
});

test("a comment that is being written outlives a new plan, and the mere offer of one does not", async () => {
  const { screen, button, rewrite } = await openPanel({ content: "Use **cookies**" });
  await screen.getByText("cookies").dblClick();
  await button("Add comment").click();
  await userEvent.keyboard("Why");
  // The commented word "cookies" is gone with this, while the composer is still open.
  rewrite("Use **tokens**");
  await expect.element(screen.getByTestId("plan-content")).toHaveTextContent("Use tokens");
  // The typing goes on in the same box, so "Why" and " so?" have to end up as one comment. Its
  // passage no longer exists, so it is looked up in the list and not by a mark.
  await userEvent.keyboard(" so?{Control>}{Enter}{/Control}");
  await button("View comments: 1").click();
  await expect.element(screen.getByText("Why so?")).toBeVisible();
  await userEvent.keyboard("{Escape}");

  await screen.getByText("tokens").dblClick();
  // This time nothing has been written yet, only offered, so the next plan may take the offer
  // away.
  await expect.element(button("Add comment")).toBeVisible();
  rewrite("Use neither");
  await expect.element(button("Add comment")).not.toBeInTheDocument();
});

test("the last paragraph can be commented on, beside it and inside a zoomed window", async () => {
  // Under zoom, measured positions and the lengths used for placing can differ by the factor 1.25,
  // which would move the offer away from its passage.
  document.documentElement.style.zoom = "1.25";
  onTestFinished(() => void (document.documentElement.style.zoom = ""));
  const { screen, button } = await openPanel({ content: "Step one\n\nStep two" });
  const passage = screen.getByText("Step two");
  await expect.element(passage).toBeVisible();
  const next = button("Accept plan and start a new chat").element();
  // The selection ends at the start of a button behind the plan, as after a triple click on the
  // last paragraph. selectedRange then pulls its end back to the end of the plan.
  getSelection()?.setBaseAndExtent(passage.element(), 0, next, 0);
  await expect.element(button("Add comment")).toBeVisible();
  const offer = button("Add comment").element();
  const { top } = passage.element().getBoundingClientRect();
  // The offer is placed slightly above the last rectangle of the selection, so a small distance is
  // allowed.
  expect(Math.abs(offer.getBoundingClientRect().top - top)).toBeLessThan(10);
  (offer as HTMLElement).click();
  await expect.element(screen.getByRole("dialog")).toBeInViewport({ ratio: 1 });
});

test("a mark survives the highlighting of its code, and a rewritten plan keeps the comment listed", async () => {
  const chat = new TestChat();
  const { chatId } = chat;
  // The length counts the line breaks: 7 for "const a", 2 for the empty line and 1 for "=" make
  // 10. The offset is 0 because the text of the code block's header isn't counted.
  const annotation = {
    id: "a",
    chatId,
    selectedText: "const a\n\n=",
    startOffset: 0,
    selectionLength: 10,
    comment: "Rename",
    createdAt: 0,
  };
  chat.store.set(planAnnotationsAtom, new Map([[chatId, [annotation]]]));
  const { screen, button, rewrite } = await openPanel(
    { content: "```ts\nconst a\n\n= 1;\n```" },
    chat,
  );
  const content = screen.getByTestId("plan-content");
  // This matches only when the code has been coloured and the mark lies inside a coloured piece,
  // which can take a while.
  await vi.waitUntil(() => content.query()?.querySelector("span[style] > mark"), 30_000);
  // Splitting the text for marks must not add or lose a character, or the offsets of the comments
  // would no longer fit.
  expect(content.element().querySelector("code")?.textContent).toBe("const a\n\n= 1;");

  // With this text the passage is no longer found, yet the comment can still be listed and sent.
  rewrite("Something else");
  await expect.element(content).toHaveTextContent("Something else");
  await button("View comments: 1").click();
  await button("Send Comments").click();
  await vi.waitFor(() =>
    expect(chat.submitted()).toMatchObject([
      {
        prompt:
          "I have the following comments on the plan:\n\n**Comment 1:**\n> const a\n> \n> =\n\nRename\n\nPlease update the plan based on these comments.",
      },
    ]),
  );

  // Also after the user has been elsewhere, they can't be sent twice.
  chat.store.set(selectedChatIdAtom, null);
  await expect.element(content).not.toBeInTheDocument();
  // The panel was taken down in between, so "Sending…" can't come from state inside the component.
  chat.store.set(selectedChatIdAtom, chatId);
  await button("View comments: 1").click();
  await expect.element(button("Sending…")).toBeDisabled();

  // A comment that is added during the turn was not sent with it.
  const later = { ...annotation, id: "b", comment: "Later" };
  chat.store.set(planAnnotationsAtom, (all) => addPlanAnnotation(all, later));
  const [{ intentId, invocationRef } = {}] = chat.submitted();
  const completion = { intentId, invocationRef, outcome: "completed", targetAppId: null };
  chat.publishStream({ lastCompletion: completion as ChatTurnCompletion });
  // Only the comments that went with the prompt are removed, so the later one is left.
  await expect.poll(() => chat.store.get(planAnnotationsAtom).get(chatId)).toEqual([later]);

  // Behind a running turn they wait in the queue, and would else be sent again.
  await button("Send Comments").click();
  await vi.waitFor(() => expect(chat.submitted()).toHaveLength(2));
  // No completion is published for this second turn. Being queued is enough for its comment to
  // leave the list.
  const lastAcceptance = { intentId: chat.submitted()[1]!.intentId, acceptance: "queued" } as const;
  chat.publishStream({ lastAcceptance });
  await expect.poll(() => chat.store.get(planAnnotationsAtom).get(chatId)).toEqual([]);
});

test("a plan is to be accepted after an undo, and when it follows an accepted one", async () => {
  const saved = { content: "Step one", status: "accepted" as const };
  const { chat, screen, button, rewrite } = await openPanel(saved);
  const plan = { title: "", content: "Step one" };
  const address = {
    protocolVersion: remoteProtocolVersion,
    machineId: planHandoffWindowMachine.id,
    encodedKey: { sourceChatId: chat.chatId },
  };
  // PlanFooter compares this hash with that of the plan on screen, so it has to be made from the
  // same title and content.
  const planHash = await hashPlan(plan);
  await expect.element(screen.getByText("Plan accepted")).toBeVisible();
  // A cancelled hand-off outweighs the host's record, which still says accepted.
  chat.machines.change(address, () => ({ phase: "cancelled" }));
  await expect.element(button("Accept plan and continue here")).toBeEnabled();
  chat.machines.change(address, () => ({ phase: "started", planHash }));
  await expect.element(screen.getByText("Plan accepted")).toBeVisible();
  // Now neither source speaks for the plan: the hash of the hand-off is another one, and so is the
  // saved content.
  rewrite("Step two");
  await expect.element(button("Accept plan and continue here")).toBeEnabled();
});

test("a hand-off that failed is retried without a new turn", async () => {
  const { chat, screen, button } = await openPanel({ content: "Step one" });
  await expect.element(button("Accept plan and start a new chat")).toBeVisible();
  const address = {
    protocolVersion: remoteProtocolVersion,
    machineId: planHandoffWindowMachine.id,
    encodedKey: { sourceChatId: chat.chatId },
  };
  chat.machines.change(address, () => ({ phase: "failed", failure: "Disk full" }));
  await expect.element(screen.getByText("Failed to start implementation: Disk full")).toBeVisible();
  // The retry takes the same path as a first acceptance, and the button again decides about the
  // chat.
  await button("Retry in a new chat").click();
  await vi.waitFor(() =>
    expect(chat.machines.dispatched).toMatchObject([
      {
        encodedEvent: {
          type: "ACCEPT",
          intent: { acceptInNewChat: true, plan: { content: "Step one" } },
        },
      },
    ]),
  );
});
