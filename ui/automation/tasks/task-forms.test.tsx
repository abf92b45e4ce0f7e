/*
 * Drives the two task dialogs in rendered tests, through their labels. The first test makes a
 * choice in the sidebar's dialog, cancels it and looks at what the page's dialog starts with. The
 * second clears a project's folder and follows the request to the test host, which must wait for
 * the user's confirmation. Both set up their host before they render, so that it is there when the
 * dialogs ask for data.
 */
import "#ui/styles/base.css";
import { useState } from "react";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { TestLibrary } from "#ui/navigation/test-support/test-library.ts";
import { ScheduledTaskDialog } from "./scheduled-task-dialog.tsx";
import { SidebarTaskDialog } from "./sidebar-task-dialog.tsx";

test("the page's form shows a schedule, whatever was begun in the sidebar's", async () => {
  new TestHost().answer(appContracts.listApps, () => ({ apps: [] }));
  /** Closing the sidebar's form opens the page's. */
  function Forms() {
    const [isInSidebar, setInSidebar] = useState(true);
    if (isInSidebar) return <SidebarTaskDialog open onOpenChange={setInSidebar} task={undefined} />;
    return (
      <ScheduledTaskDialog open onOpenChange={() => {}} task={undefined} onCreated={() => {}} />
    );
  }
  const { screen } = await renderWithToasts(() => <Forms />);
  // It works there, also while another project is open.
  await expect.element(screen.getByText("Project: Default chat project")).toBeVisible();
  // Leaves an unsaved choice behind. Without it, the checks below would pass even if the two
  // dialogs shared their fields.
  await screen.getByRole("radio", { name: /30 days/ }).click();
  await screen.getByRole("button", { name: "Cancel" }).click();
  await expect.element(screen.getByRole("radio", { name: /Weekly/ })).toBeVisible();
  await expect.element(screen.getByRole("radio", { name: /Manual/ })).toBeChecked();
});

test("a project keeps its folder until the user has read that all of it moves", async () => {
  const library = new TestLibrary();
  library.accept(chatProjectContracts.setDirectory);
  const directory = "/documents/board";
  const { id } = library.addApp({
    name: "Board",
    type: "chat",
    directory,
    resolvedPath: directory,
  });
  const { screen } = await renderWithToasts(() => (
    <ScheduledTaskDialog open onOpenChange={() => {}} task={undefined} onCreated={() => {}} />
  ));
  await screen.getByRole("combobox", { name: "Target project" }).click();
  await screen.getByRole("option", { name: "Board" }).click();
  await screen.getByRole("button", { name: "Clear folder" }).click();
  const question = screen.getByRole("dialog", { name: /Change the folder of "Board"/ });
  await expect.element(question.getByText(directory, { exact: false })).toBeVisible();
  // The first click has only opened the question: no request may have gone out yet.
  expect(library.take(chatProjectContracts.setDirectory)).toEqual([]);
  // Looked up inside the question, since the form behind it has a button of the same name.
  await question.getByRole("button", { name: "Clear folder" }).click();
  // Polled, because the request may arrive a little after the click. A `directory` of null clears
  // the folder.
  await expect
    .poll(() => library.take(chatProjectContracts.setDirectory))
    .toEqual([{ projectId: id, directory: null }]);
});
