import { useState } from "react";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { useFocusFallback } from "./use-focus-fallback.ts";

const button = (name: string) => page.getByRole("button", { name });

function Rows({ isSaving = false, isClosed = false }) {
  useFocusFallback();
  const [names, setNames] = useState(["a", "b", "c"]);
  return (
    <main>
      <ul inert={isClosed}>
        {names.map((name) => (
          <li key={name}>
            <button
              type="button"
              disabled={isSaving}
              onClick={() => setNames(names.filter((other) => other !== name))}
            >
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
  await userEvent.keyboard("{Tab}{Tab}{Enter}");
  const next = page.getByRole("listitem").filter({ hasText: "Delete c" });
  await expect.element(next).toHaveFocus();
  await userEvent.tab();
  await expect.element(button("Delete c")).toHaveFocus();
  await expect.element(next).not.toHaveAttribute("tabindex");
});

test("a control that was disabled for a while gets the focus back", async () => {
  const screen = await render(<Rows />);
  await userEvent.tab();
  await screen.rerender(<Rows isSaving />);
  await expect.element(document.body).toHaveFocus();
  await screen.rerender(<Rows />);
  await expect.element(button("Delete a")).toHaveFocus();
});

test("the focus leaves a panel that becomes inert for what is around it", async () => {
  const screen = await render(<Rows />);
  await userEvent.tab();
  await screen.rerender(<Rows isClosed />);
  await expect.element(page.getByRole("main")).toHaveFocus();
});

function Question() {
  useFocusFallback();
  const [isOpen, setOpen] = useState(true);
  const [isSent, setSent] = useState(false);
  return (
    <main>
      {isOpen && (
        <section>
          <button type="button" onClick={() => setOpen(false)}>
            Allow once
          </button>
          <button type="button" disabled={isSent} onClick={() => setSent(true)}>
            Fix error
          </button>
        </section>
      )}
      <div contentEditable suppressContentEditableWarning data-composer-editor role="textbox" />
    </main>
  );
}

test.each([
  ["a click", () => button("Allow once").click()],
  ["a click that disables the button", () => button("Fix error").click()],
  ["a key", () => userEvent.keyboard("{Tab}{Enter}")],
])("a question that is answered by %s leaves the focus to the composer", async (_, answer) => {
  await render(<Question />);
  await answer();
  await expect.element(page.getByRole("textbox")).toHaveFocus();
});
