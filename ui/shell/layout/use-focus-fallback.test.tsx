/*
 * Checks where the focus lands when the element that has it is removed, made inert or disabled.
 * Each small component calls `useFocusFallback` and sets up one such case. The tests use real keys
 * and clicks, because the hook treats the keyboard and the mouse differently.
 */
import { useState } from "react";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { composerArea } from "#ui/base/main-content.ts";
import { useFocusFallback } from "./use-focus-fallback.ts";

const button = (name: string) => page.getByRole("button", { name });

function Rows({ isClosed = false }) {
  useFocusFallback();
  const [names, setNames] = useState(["a", "b", "c"]);
  return (
    <main>
      <ul inert={isClosed}>
        {names.map((name) => (
          <li key={name}>
            <button type="button" onClick={() => setNames(names.filter((other) => other !== name))}>
              Delete {name}
            </button>
          </li>
        ))}
      </ul>
    </main>
  );
}

test("the focus of a removed row goes to the next one, and Tab goes on from there", async () => {
  await render(<Rows />);
  // Two tabs reach the button of "b" and Enter removes its row, so "c" is the next sibling.
  await userEvent.keyboard("{Tab}{Tab}{Enter}");
  const next = page.getByRole("listitem").filter({ hasText: "Delete c" });
  await expect.element(next).toHaveFocus();
  await userEvent.tab();
  await expect.element(button("Delete c")).toHaveFocus();
  // The row got a tabindex only to hold the focus, and lost it on blur.
  await expect.element(next).not.toHaveAttribute("tabindex");
});

test("the focus leaves a panel that becomes inert for what is around it", async () => {
  const screen = await render(<Rows />);
  await userEvent.tab();
  await screen.rerender(<Rows isClosed />);
  // The rows and the list are inert too, so `main` is the nearest place that qualifies.
  await expect.element(page.getByRole("main")).toHaveFocus();
});

function Name({ isSaving = false }) {
  useFocusFallback();
  return <input aria-label="Name" disabled={isSaving} />;
}

test("a field that was disabled for a while gets the focus back", async () => {
  const screen = await render(<Name />);
  await userEvent.tab();
  await screen.rerender(<Name isSaving />);
  // Nothing else takes the focus meanwhile, since no `main`, `header` or `aside` surrounds this
  // field.
  await expect.element(document.body).toHaveFocus();
  await screen.rerender(<Name />);
  await expect.element(page.getByRole("textbox")).toHaveFocus();
});

/**
 * Shows the same question inside the composer area or beside it, which decides whether the editor
 * gets the focus.
 */
function Question({ isOfChat = true }) {
  useFocusFallback();
  const [isOpen, setOpen] = useState(true);
  const question = isOpen && (
    <section>
      <button type="button" onClick={() => setOpen(false)}>
        Allow once
      </button>
    </section>
  );
  return (
    <main>
      {!isOfChat && question}
      <div {...composerArea}>
        {isOfChat && question}
        <div contentEditable suppressContentEditableWarning data-composer-editor role="textbox" />
      </div>
    </main>
  );
}

// Both ways of answering must end alike: inside the composer area the hook does not ask whether
// the mouse was used.
test.each([
  ["a click", () => button("Allow once").click()],
  ["a key", () => userEvent.keyboard("{Tab}{Enter}")],
])(
  "a question of the chat that is answered by %s leaves the focus to the composer",
  async (_, answer) => {
    await render(<Question />);
    await answer();
    await expect.element(page.getByRole("textbox")).toHaveFocus();
  },
);

test("what is typed after a click somewhere else does not go into the composer", async () => {
  // Beside the composer, the nearest place left is `main`, and after a click the hook leaves the
  // focus on the body.
  await render(<Question isOfChat={false} />);
  await button("Allow once").click();
  // Waits for the removal, so that the keys are not typed while the button still has the focus.
  await expect.element(button("Allow once")).not.toBeInTheDocument();
  await userEvent.keyboard("a secret");
  await expect.element(page.getByRole("textbox")).toHaveTextContent("");
});
