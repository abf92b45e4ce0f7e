import "#ui/styles/base.css";
import { useState } from "react";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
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
  await screen.getByRole("radio", { name: /30 days/ }).click();
  await screen.getByRole("button", { name: "Cancel" }).click();
  await expect.element(screen.getByRole("radio", { name: /Weekly/ })).toBeVisible();
  await expect.element(screen.getByRole("radio", { name: /Manual/ })).toBeChecked();
});
