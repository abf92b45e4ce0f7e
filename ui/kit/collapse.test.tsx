/*
 * Checks in a real browser that `Collapse` builds its children late and then keeps them mounted.
 */
import { expect, test } from "vitest";
import { render } from "vitest-browser-react";
import { Collapse } from "./collapse.tsx";

test("the content is built on first opening and keeps its state while closed", async () => {
  // Both states render the same tree, so React updates one `Collapse` and its state survives each
  // `rerender`.
  const draw = (open: boolean) => (
    <Collapse open={open}>
      <input aria-label="Draft" />
    </Collapse>
  );
  const screen = await render(draw(false));
  expect(document.querySelector("input")).toBeNull();

  await screen.rerender(draw(true));
  await screen.getByRole("textbox").fill("half a thought");
  await screen.rerender(draw(false));
  // Closed, it is out of reach for the keyboard too.
  expect(document.querySelector("[inert] input")).not.toBeNull();
  await screen.rerender(draw(true));
  // The input is uncontrolled, so its text would be lost had closing unmounted it.
  await expect.element(screen.getByRole("textbox")).toHaveValue("half a thought");
});
