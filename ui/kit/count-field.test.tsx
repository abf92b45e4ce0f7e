/*
 * Types into a controlled `CountField` inside a form and checks the value, the caret and the
 * submit.
 */
import { useState } from "react";
import { expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { CountField } from "./count-field.tsx";

test("a separator in the middle of a number leaves the caret there", async () => {
  const submit = vi.fn<() => void>();
  function Form() {
    const [count, setCount] = useState("2000");
    return (
      <form action={submit}>
        <CountField aria-label="Count" value={count} onValueChange={setCount} />
      </form>
    );
  }
  const screen = await render(<Form />);
  const field = screen.getByRole("textbox");
  await field.click();
  // The caret stands behind the 2 of "2000". The full stop and the space are refused, so the 5
  // makes 25000; a caret thrown to the end would make 20005.
  await userEvent.keyboard("{Home}{ArrowRight}. 5");
  await expect.element(field).toHaveValue("25000");
  // This digit three is not Latin, yet it passes as a decimal digit and is stored as 3, right
  // behind the 5.
  await userEvent.keyboard("٣");
  await expect.element(field).toHaveValue("253000");
  await userEvent.keyboard("{Enter}");
  await expect.poll(() => submit).toHaveBeenCalledTimes(1);
});
