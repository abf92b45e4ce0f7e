import { useState } from "react";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import "../styles/base.css";
import { Button } from "./button.tsx";
import { Dialog } from "./dialog.tsx";
import { Tooltip, TooltipProvider } from "./tooltip.tsx";

test("a tooltip shows for who comes by Tab, not when a dialog gives the focus back", async () => {
  function Adding() {
    const [isOpen, setOpen] = useState(false);
    return (
      <TooltipProvider>
        <Button>Look</Button>
        <Tooltip text="Adds a file">
          <Button onClick={() => setOpen(true)}>Add</Button>
        </Tooltip>
        <Dialog
          open={isOpen}
          onOpenChange={setOpen}
          title="New file"
          footer={<Button>Save</Button>}
        >
          Name
        </Dialog>
      </TooltipProvider>
    );
  }
  await render(<Adding />);
  const tooltip = page.getByText("Adds a file");
  await page.getByRole("button", { name: "Look" }).click();
  await userEvent.tab();
  await expect.element(tooltip).toBeVisible();
  await userEvent.keyboard("{Enter}");
  await expect.element(page.getByRole("dialog")).toBeVisible();
  await userEvent.keyboard("{Escape}");
  await expect.element(page.getByRole("button", { name: "Add" })).toHaveFocus();
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  expect(tooltip.query()).toBeNull();
});
