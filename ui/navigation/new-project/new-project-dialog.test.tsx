/*
 * Drives the dialog in a browser page against a fake host, to prove that a retry after a failed
 * chat goes on with the project already made. The host's answers are set before the click that
 * needs them, and its recorded calls are read at the end.
 */
import "#ui/styles/base.css";
import { useState } from "react";
import { beforeEach, expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { TestProjects } from "../dialogs/test-support/test-projects.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { NewProjectDialog } from "./new-project-dialog.tsx";

const host = new TestProjects();

// The host is shared by the module, so its answers and recorded calls are cleared before a test.
beforeEach(() => host.reset());

test("a project whose chat failed is not created twice", async () => {
  const { screen, address } = await renderWithToasts(() => {
    // Real state instead of a constant, so that the dialog can close itself, which the last
    // expectation checks.
    const [open, setOpen] = useState(true);
    return <NewProjectDialog open={open} onOpenChange={setOpen} />;
  });
  const click = (name: string | RegExp) => screen.getByRole("button", { name }).click();
  await click(/^Chat project/);
  // The spaces around the name check the trimming: the host has to receive "Notes".
  await screen.getByLabelText("Project name").fill(" Notes ");
  host.answer(chatProjectContracts.pickDirectory, () => ({ path: "/docs/notes", canceled: false }));
  await click("Choose folder");
  await expect.element(screen.getByText("/docs/notes")).toBeVisible();

  // The project is created first and succeeds; just the chat after it fails.
  host.answer(chatContracts.createChat, () => {
    throw new Error("The disk is full");
  });
  await click("Create project");
  await expect.element(screen.getByText("The disk is full")).toBeVisible();
  // The same name and folder are sent again, this time with a chat to be had. Its id, 7, comes
  // back in the address.
  host.answer(chatContracts.createChat, () => 7);
  await click("Create project");

  // One entry for two clicks: the second attempt has reused the project.
  expect(host.take(appContracts.createChatProject)).toEqual([
    { name: "Notes", directory: "/docs/notes" },
  ]);
  await expect.poll(address).toBe(`/chat?id=7&appId=${host.apps[0]?.id}`);
  await expect.element(screen.getByRole("dialog")).not.toBeInTheDocument();
});
