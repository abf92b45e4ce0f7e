/*
 * Runs the style tools in a real browser, with a small component that keeps their values in state
 * as a parent would. The test types into the fields and checks the raw values passed on, before
 * any unit is added.
 */
import { useState } from "react";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { renderInWindow } from "#ui/base/test-support/test-window.tsx";
import { StyleTools } from "./style-tools.tsx";
import { initialStyleValues } from "./style-values.ts";

// Real key presses are needed for the width, because the comma is exchanged in the beforeinput
// event.
test("a width takes a decimal comma, and a colour needs no sign", async () => {
  let shown = initialStyleValues;
  function Tools() {
    const [values, setValues] = useState(initialStyleValues);
    // Copies the values out at every render, so that the assertions see the latest state.
    shown = values;
    return (
      <StyleTools
        values={values}
        hasStaticText={false}
        onChange={(name, value) => setValues({ ...values, [name]: value })}
      />
    );
  }
  await renderInWindow(Tools);
  await page.getByRole("button", { name: "Border" }).click();
  await page.getByRole("spinbutton", { name: "Width" }).click();
  await userEvent.keyboard("1,5");
  expect(shown.borderWidth).toBe("1.5");
  await page.getByRole("textbox", { name: "Color" }).fill("ff6f4d");
  expect(shown.borderColor).toBe("#ff6f4d");
});
