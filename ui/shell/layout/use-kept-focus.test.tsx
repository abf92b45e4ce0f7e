/*
 * Reads `navigator.userActivation` during clicks on several kinds of input, with `useKeptFocus` at
 * work and a click into a frame before them. Each field notes whether the page had the rights of a
 * user's gesture when it was pressed.
 */
import { expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { useKeptFocus } from "./use-kept-focus.ts";

test("the first click into a text after a frame ends the rights of all, and one that opens something does not", async () => {
  const types = ["color", "datetime-local", "file", "text"];
  const rights: Record<string, boolean> = {};
  function Fields() {
    useKeptFocus();
    const fields = types.map((type) => (
      <input
        key={type}
        type={type}
        aria-label={type}
        onPointerDown={() => {
          rights[type] = navigator.userActivation.isActive;
        }}
        onClick={(event) => event.preventDefault()}
      />
    ));
    return [<iframe key="frame" title="frame" sandbox="" />, ...fields];
  }
  const screen = await render(<Fields />);
  await userEvent.click(screen.getByTitle("frame"));
  // "text" stands last in `types`, so the three that open something are pressed before the click
  // that ends the rights.
  for (const type of types) await userEvent.click(screen.getByLabelText(type));
  expect(rights).toEqual({ color: true, "datetime-local": true, file: true, text: false });
  // The agent's browser opens its lists by the right that such a click gives.
  await userEvent.click(screen.getByLabelText("text"));
  // The second press overwrites the false that the first one noted.
  expect(rights["text"]).toBe(true);
});
