/*
 * Runs the card form in a browser against a test host that answers the calls by contract. The
 * first test checks what an edit sends, the second how long the input of an unsaved new card is
 * kept.
 */
import "#ui/styles/base.css";
import { useState } from "react";
import { expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { appContracts } from "#bridge/contracts/app.ts";
import { plannerContracts } from "#bridge/contracts/planner.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { CardFormDialog } from "./card-form-dialog.tsx";

test("an edit saves only what was edited, since the card may have moved meanwhile", async () => {
  const host = new TestHost();
  host.answer(appContracts.listApps, () => ({ apps: [] }));
  host.accept(plannerContracts.updateTask);
  // The deadline is here to show that an untouched date stays out of the update, although the form
  // holds it as text and builds a new `Date` from it.
  const card = { id: 4, title: "Shelves", status: "todo", dueAt: new Date(0) } as const;
  const { screen } = await renderWithToasts(() => (
    <CardFormDialog open onOpenChange={() => {}} draft={card} />
  ));
  await screen.getByRole("textbox", { name: "Title" }).fill("Oak shelves");
  await screen.getByRole("button", { name: "Save changes" }).click();
  // Polled because the save is asynchronous. The comparison is exact, so an unchanged field such
  // as `status` in the call would fail the test.
  await expect
    .poll(() => host.take(plannerContracts.updateTask))
    .toEqual([{ taskId: 4, title: "Oak shelves" }]);
});

test("a new card that was closed without saving comes back whole, until it is saved", async () => {
  const host = new TestHost();
  host.answer(appContracts.listApps, () => ({ apps: [] }));
  host.accept(plannerContracts.createTask);
  // The dialog is mounted only while it is open, so input that comes back must have been kept
  // outside its own state.
  function NewCard() {
    const [open, onOpenChange] = useState(false);
    return (
      <>
        <button onClick={() => onOpenChange(true)}>Add</button>
        {open && <CardFormDialog {...{ open, onOpenChange }} draft={{ status: "done" }} />}
      </>
    );
  }
  const { screen } = await renderWithToasts(() => <NewCard />);
  // Locators search anew at each use, so they can be made before the dialog exists and still work
  // after it was reopened.
  const add = screen.getByRole("button", { name: "Add" });
  const title = screen.getByRole("textbox", { name: "Title" });
  const deadline = screen.getByLabelText(/^Deadline/);
  await add.click();
  await title.fill("Oak shelves");
  await deadline.fill("2030-05-01T09:30");
  await userEvent.keyboard("{Escape}");
  await expect.element(title).not.toBeInTheDocument();
  await add.click();
  await expect.element(title).toHaveValue("Oak shelves");
  await expect.element(deadline).toHaveValue("2030-05-01T09:30");
  await screen.getByRole("button", { name: "Create task" }).click();
  // The form forgets its draft before it closes, so once the title is gone the next opening must
  // start empty.
  await expect.element(title).not.toBeInTheDocument();
  await add.click();
  await expect.element(title).toHaveValue("");
});
