/*
 * Checks in a real browser that a button turning busy keeps the focus while ignoring presses.
 */
import { expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { Button } from "./button.tsx";

test("a button that becomes busy keeps the focus and takes no more clicks", async () => {
  const onClick = vi.fn<() => void>();
  const screen = await render(<Button onClick={onClick}>Save</Button>);
  const button = screen.getByRole("button");
  // This click gives the button its focus and accounts for the one call expected at the end.
  await button.click();

  await screen.rerender(
    <Button busy onClick={onClick}>
      Saving...
    </Button>,
  );
  await expect.element(button).toHaveFocus();
  await expect.element(button).toBeDisabled();
  // Enter would press a focused button, so the count staying at 1 shows that busy blocks the
  // keyboard too.
  await userEvent.keyboard("{Enter}");
  expect(onClick).toHaveBeenCalledTimes(1);
});
