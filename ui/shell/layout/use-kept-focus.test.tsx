import { expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { useKeptFocus } from "./use-kept-focus.ts";

test("a click into a text ends the rights of all frames, and one that opens something does not", async () => {
  const rights: Record<string, boolean> = {};
  function Fields() {
    useKeptFocus();
    return ["text", "color", "datetime-local", "file"].map((type) => (
      <input
        key={type}
        type={type}
        aria-label={type}
        onClick={(event) => {
          rights[type] = navigator.userActivation.isActive;
          event.preventDefault();
        }}
      />
    ));
  }
  const screen = await render(<Fields />);
  for (const type of ["text", "color", "datetime-local", "file"])
    await userEvent.click(screen.getByLabelText(type));
  expect(rights).toEqual({
    text: false,
    color: true,
    "datetime-local": true,
    file: true,
  });
});
