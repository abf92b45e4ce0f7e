/*
 * Four browser tests drive the tooltips with a real pointer and real keys. Each renders its own
 * small screen with one `TooltipLayer`, whose window listeners decide when the single shared
 * tooltip opens, changes or closes. The steps build on each other, since where the pointer rests,
 * what has focus and which key came last carry over from one to the next. `expect.element` retries
 * until it passes, so delays need no waiting, except where a tooltip must prove that it stays.
 */
import { useState } from "react";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import "../styles/base.css";
import { Button } from "./button.tsx";
import { Dialog } from "./dialog.tsx";
import { Tooltip, TooltipLayer } from "./tooltip.tsx";

test("a tooltip shows for who comes by Tab, not when a dialog gives the focus back", async () => {
  function Adding() {
    const [isOpen, setOpen] = useState(false);
    return (
      <>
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
        <TooltipLayer />
      </>
    );
  }
  await render(<Adding />);
  const tooltip = page.getByText("Adds a file");
  await page.getByRole("button", { name: "Look" }).click();
  // Keyboard focus shows the tooltip at once, without the 500 ms that a resting pointer has to
  // wait.
  await userEvent.tab();
  await expect.element(tooltip).toBeVisible();
  await userEvent.keyboard("{Enter}");
  await expect.element(page.getByRole("dialog")).toBeVisible();
  await userEvent.keyboard("{Escape}");
  // The focus is awaited before the tooltip is looked for: the tooltip went when the dialog took
  // the focus, so an earlier check would pass without testing the return. By now the last key is
  // Escape, not Tab, so `focusin` shows nothing.
  await expect.element(page.getByRole("button", { name: "Add" })).toHaveFocus();
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  await expect.element(tooltip).not.toBeInTheDocument();

  // Who takes the mouse after that does not come by Tab.
  await page.getByRole("button", { name: "Look" }).click();
  await userEvent.tab();
  await expect.element(tooltip).toBeVisible();
  // This leaves Tab as the last key on purpose. The press on Add must forget it, or the focus that
  // comes back from the dialog would pass for a Tab and show the tooltip.
  await userEvent.tab({ shift: true });
  await page.getByRole("button", { name: "Add" }).click();
  await expect.element(page.getByRole("dialog")).toBeVisible();
  await userEvent.click(document.body, { position: { x: 2, y: 2 }, force: true });
  await expect.element(page.getByRole("button", { name: "Add" })).toHaveFocus();
  await expect.element(tooltip).not.toBeInTheDocument();
});

test("a tooltip stays while the pointer is on it, says what is new, and goes with a press or its control", async () => {
  function Copying() {
    // Each key pressed in First adds one. At 1 the words become "Copied 1"; at 2 they become
    // "Copied 2" and Second leaves the page together with its tooltip.
    const [copies, setCopies] = useState(0);
    return (
      <div className="flex gap-2 p-10">
        <p>Elsewhere</p>
        <Tooltip text={copies ? `Copied ${copies}` : "Copy"}>
          <Button onKeyDown={() => setCopies(copies + 1)}>First</Button>
        </Tooltip>
        {copies < 2 && (
          <Tooltip text="Paste">
            <Button>Second</Button>
          </Tooltip>
        )}
        <TooltipLayer />
      </div>
    );
  }
  await render(<Copying />);
  const button = (name: string) => page.getByRole("button", { name });
  const tooltip = (text: string) => page.getByText(text, { exact: true });
  await button("First").hover();
  await expect.element(tooltip("Copy")).toBeVisible();
  await tooltip("Copy").hover();
  // 300 ms is well past the 100 ms after which a tooltip closes once the pointer has left, so it
  // is still there only because pointing at it counts as pointing at its control.
  await new Promise((resolve) => setTimeout(resolve, 300));
  await expect.element(tooltip("Copy")).toBeVisible();

  // Focus given by script follows no Tab or arrow key, so it opens nothing itself; it only sends
  // the next keys to First.
  button("First").element().focus();
  await userEvent.keyboard("c");
  await expect.element(tooltip("Copied 1")).toBeVisible();
  await button("Second").hover();
  await expect.element(tooltip("Paste")).toBeVisible();
  // The focus is still on First while the pointer is on Second, so this key brings the count to 2
  // and removes the control whose tooltip is open.
  await userEvent.keyboard("c");
  await expect.element(tooltip("Paste")).not.toBeInTheDocument();

  await page.getByText("Elsewhere").hover();
  await button("First").hover();
  // The count went from 1 to 2 while the tooltip of Second was the one shown, so the words of a
  // control must be kept up to date even when they are not on view.
  await expect.element(tooltip("Copied 2")).toBeVisible();
  await button("First").click();
  await expect.element(tooltip("Copied 2")).not.toBeInTheDocument();
});

test("a tooltip gives way to a control that it covers", async () => {
  // The column puts Themes right under Back, where a tooltip opens by default, so the tooltip lies
  // over a button.
  await render(
    <div className="flex flex-col p-10">
      <Tooltip text="Back to all the projects">
        <Button>Back</Button>
      </Tooltip>
      <Button>Themes</Button>
      <TooltipLayer />
    </div>,
  );
  await page.getByRole("button", { name: "Back" }).hover();
  const tooltip = page.getByText("Back to all the projects");
  await expect.element(tooltip).toBeVisible();
  await tooltip.hover({ force: true });
  await expect.element(tooltip).not.toBeInTheDocument();
});

test("a press on a tooltip in a dialog does not count as one outside of it", async () => {
  function Asking() {
    // Starts open and is really wired to `onOpenChange`, so a press that counted as outside would
    // close the dialog and fail the last check.
    const [isOpen, setOpen] = useState(true);
    return (
      <>
        <Dialog open={isOpen} onOpenChange={setOpen} title="News">
          Words
        </Dialog>
        <TooltipLayer />
      </>
    );
  }
  await render(<Asking />);
  await page.getByRole("button", { name: "Close" }).hover();
  const tooltip = page.getByText("Close", { exact: true });
  await expect.element(tooltip).toBeVisible();
  await tooltip.click();
  // The tooltip closing shows that the press has arrived, which gives the check of the dialog
  // after it its meaning.
  await expect.element(tooltip).not.toBeInTheDocument();
  await expect.element(page.getByRole("dialog")).toBeVisible();
});
