/*
 * Drives the kit's dialogs in a real browser, because focus, fading and positions cannot be judged
 * from the markup alone. The base styles are loaded for the same reason. Some tests hold `open` in
 * a small component and open the dialog from a plain button, others leave the state to a
 * `trigger`, and a few mount the dialog already open. Closing is animated, so most checks wait for
 * a state instead of reading it once.
 */
import { useState } from "react";
import { toast } from "sonner";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import "../styles/base.css";
import { Button } from "./button.tsx";
import { ConfirmDialog } from "./confirm-dialog.tsx";
import { DeleteItemDialog } from "./delete-item-dialog.tsx";
import { Dialog } from "./dialog.tsx";
import { FormDialog } from "./form-dialog.tsx";
import { TextField } from "./text-field.tsx";
import { Toast, Toaster } from "./toast.tsx";

/**
 * Without a position the click would go to the middle of the body, where a centred dialog may
 * stand; near the corner it meets the ground behind it.
 */
const clickOutside = () => userEvent.click(document.body, { position: { x: 5, y: 5 } });

test("a dialog takes the focus, keeps it, and gives it back when Escape closes it", async () => {
  function Renaming() {
    const [isOpen, setOpen] = useState(false);
    return (
      <>
        <Button onClick={() => setOpen(true)}>Rename</Button>
        <Dialog
          open={isOpen}
          onOpenChange={setOpen}
          title="Rename chat"
          footer={<Button>Save</Button>}
        >
          <TextField aria-label="Title" />
        </Dialog>
      </>
    );
  }
  const screen = await render(<Renaming />);
  const opener = screen.getByRole("button", { name: "Rename" });
  await opener.click();

  const title = screen.getByRole("textbox", { name: "Title" });
  const save = screen.getByRole("button", { name: "Save" });
  await expect.element(screen.getByRole("dialog", { name: "Rename chat" })).toBeVisible();
  await expect.element(title).toHaveFocus();
  await userEvent.tab();
  await expect.element(save).toHaveFocus();
  // Save is the last control, as a dialog with a footer has no close button, so this Tab shows
  // that the focus wraps round to the field.
  await userEvent.tab();
  await expect.element(title).toHaveFocus();

  await userEvent.keyboard("{Escape}");
  await expect.element(opener).toHaveFocus();
  // Read once, without waiting: by the time the opener has the focus again, the dialog must have
  // left the page.
  expect(screen.getByRole("dialog").query()).toBeNull();
});

test("a form is sent once, however fast it is submitted again, also while its dialog closes", async () => {
  const save = vi.fn();
  function Adding() {
    const [isOpen, setOpen] = useState(true);
    const add = () => {
      save();
      // As a request that is answered at once.
      setTimeout(() => setOpen(false));
    };
    return (
      <FormDialog
        open={isOpen}
        onOpenChange={setOpen}
        title="Add work item"
        description=""
        submitLabel="Create task"
        isSaving={false}
        onSubmit={add}
      >
        <TextField aria-label="Title" />
      </FormDialog>
    );
  }
  const screen = await render(<Adding />);
  // A dialog that has hardly begun to show is gone at once.
  await expect.element(screen.getByRole("dialog")).toHaveStyle({ opacity: "1" });
  const title = screen.getByRole("textbox", { name: "Title" }).element() as HTMLInputElement;
  // Both submits come in the same tick, while `isSaving` stays false throughout. What drops the
  // second is the dialog's note of the values just sent: they are the same, so it counts as the
  // same answer.
  title.form?.requestSubmit();
  title.form?.requestSubmit();
  // `data-closed` marks a popup that is closed but still fading out. The third submit has to fall
  // into that gap, while the form is still in the page.
  await expect
    .poll(() => screen.getByRole("dialog").query()?.hasAttribute("data-closed"))
    .toBe(true);
  // Here `open` is already false, and that alone makes the dialog ignore the submit, whatever the
  // field holds.
  title.form?.requestSubmit();
  await expect.element(screen.getByRole("dialog")).not.toBeInTheDocument();
  expect(save).toHaveBeenCalledOnce();
});

// The button is no `trigger`, so the dialog can learn where to return the focus only from what was
// focused when `open` turned true.
test("a dialog whose field takes the focus itself gives it back to the opener", async () => {
  function Naming() {
    const [isOpen, setOpen] = useState(false);
    return (
      <>
        <Button onClick={() => setOpen(true)}>New task</Button>
        <Dialog open={isOpen} onOpenChange={setOpen} title="New task">
          <TextField aria-label="Title" autoFocus />
        </Dialog>
      </>
    );
  }
  const screen = await render(<Naming />);
  const opener = screen.getByRole("button", { name: "New task" });
  await opener.click();
  await expect.element(screen.getByRole("textbox")).toHaveFocus();
  await userEvent.keyboard("{Escape}");
  await expect.element(opener).toHaveFocus();
});

test("a click outside closes a dialog, but not one that holds typed text, nor the double click that opens it", async () => {
  // With a `trigger` and no `open`, the library keeps the state itself.
  const screen = await render(
    <Dialog trigger={<Button>New prompt</Button>} title="New prompt">
      <TextField aria-label="Text" />
    </Dialog>,
  );
  const opener = screen.getByRole("button", { name: "New prompt" });
  const field = screen.getByRole("textbox");
  // The first click opens the dialog; the second arrives as a press outside with a click count of
  // 2 and is cancelled. Otherwise there would be no field left to fill.
  await opener.dblClick();
  await field.fill("A long text");
  await clickOutside();
  // A dialog that was closing would still be in the page right after the click, so the check has
  // to wait until a fade would be over.
  await new Promise((resolve) => setTimeout(resolve, 300));
  await expect.element(field).toHaveValue("A long text");
  // The field stays on the dialog's list of typed fields, but only its present value counts: once
  // it is empty, the same click closes the dialog.
  await field.fill("");
  await clickOutside();
  await expect.element(field).not.toBeInTheDocument();
});

test("a long dialog stays inside a small window, its buttons in sight", async () => {
  await page.viewport(800, 500);
  // About 23,000 characters are far more than 500 pixels can show, so the text has to scroll
  // between header and footer.
  const screen = await render(
    <Dialog open title="Licence" footer={<Button>Accept</Button>}>
      {"A line of the licence. ".repeat(1000)}
    </Dialog>,
  );
  // Ratio 1 asks for the whole button; for the heading below, any visible part will do.
  await expect.element(screen.getByRole("button", { name: "Accept" })).toBeInViewport({ ratio: 1 });
  await expect.element(screen.getByRole("heading", { name: "Licence" })).toBeInViewport();
});

test("a click outside or Escape cancels a confirmation", async () => {
  const onCancel = vi.fn<() => void>();
  const onConfirm = vi.fn<() => void>();
  await render(
    <ConfirmDialog
      isOpen
      title="Reset Everything"
      message="This deletes all apps."
      onCancel={onCancel}
      onConfirm={onConfirm}
    />,
  );
  await clickOutside();
  // The mock leaves `isOpen` as it is, so the dialog is still there to take Escape, and the count
  // goes on from 1 to 2.
  await expect.poll(() => onCancel.mock.calls.length).toBe(1);
  await userEvent.keyboard("{Escape}");
  await expect.poll(() => onCancel.mock.calls.length).toBe(2);
  expect(onConfirm).not.toHaveBeenCalled();
});

test("an item is deleted only by the delete button, and a click outside answers nothing", async () => {
  const onDelete = vi.fn<() => void>();
  const screen = await render(
    <DeleteItemDialog itemName="Haiku" itemType="Prompt" onDelete={onDelete} />,
  );
  const trigger = screen.getByRole("button", { name: "Delete prompt" });
  // A locator is looked up anew at each use, so this one can be made before the dialog exists and
  // serves both openings.
  const dialog = screen.getByRole("alertdialog");

  await trigger.click();
  await expect.element(dialog.getByText(/Haiku/)).toBeVisible();
  await clickOutside();
  await expect.element(dialog).toBeVisible();
  await dialog.getByRole("button", { name: "Cancel" }).click();
  await expect.element(dialog).not.toBeInTheDocument();
  expect(onDelete).not.toHaveBeenCalled();

  await trigger.click();
  // Searched inside the dialog, because the name of the trigger contains "Delete" as well.
  await dialog.getByRole("button", { name: "Delete" }).click();
  await expect.element(dialog).not.toBeInTheDocument();
  expect(onDelete).toHaveBeenCalledOnce();
});

test("a toast over a dialog can be clicked, and the dialog stays", async () => {
  const screen = await render(
    <>
      <Toaster />
      <Dialog trigger={<Button>Rename</Button>} title="Rename chat" />
    </>,
  );
  await screen.getByRole("button", { name: "Rename" }).click();
  const onCopy = vi.fn<() => void>();
  toast.custom(() => (
    <Toast variant="danger" title="Error">
      <Button onClick={onCopy}>Copy error details</Button>
    </Toast>
  ));
  // For the dialog this is a press outside its popup. It stays open only because the press is
  // recognised as one in a toast and the close is cancelled.
  await screen.getByRole("button", { name: "Copy error details" }).click();
  expect(onCopy).toHaveBeenCalledOnce();
  await expect.element(screen.getByRole("dialog")).toBeVisible();
});

test("a toast does not cover the buttons of a dialog that fills the window", async () => {
  await page.viewport(800, 500);
  // The content is as tall as the window, which pushes the popup to its full height and the footer
  // towards the lower edge, where it could meet a toast.
  const screen = await render(
    <>
      <Toaster />
      <Dialog open title="New skill" size="xl" footer={<Button>Save</Button>}>
        <div className="h-screen" />
      </Dialog>
    </>,
  );
  toast.error("All fields are required.");
  const edgeOf = (text: string, edge: "top" | "bottom") =>
    screen.getByText(text).element().getBoundingClientRect()[edge];
  // Toast text that ends at 400 with Save starting at 430 gives 30, which passes; an overlap gives
  // a negative number. It is polled because the toast moves while it appears.
  await expect
    .poll(() => edgeOf("Save", "top") - edgeOf("All fields are required.", "bottom"))
    .toBeGreaterThan(0);
});
