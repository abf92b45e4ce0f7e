/*
 * Checks in a real browser that panel sizes set by keyboard survive an unmount, by rendering the
 * same group twice and comparing widths.
 */
import { afterEach, expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import "../styles/base.css";
import { ResizableDivider, ResizableGroup, ResizablePanel } from "./resizable.tsx";

// The group saves its sizes in `localStorage`, so they would otherwise leak into the next test.
afterEach(() => localStorage.clear());

const panels = (
  <div style={{ width: 800, height: 200 }}>
    <ResizableGroup id="test-panels">
      <ResizablePanel id="chat" minSize="10%">
        Chat
      </ResizablePanel>
      <ResizableDivider aria-label="Width of the chat" />
      <ResizablePanel id="preview">Preview</ResizablePanel>
    </ResizableGroup>
  </div>
);

test("sizes that the keyboard set come back when the panels show again", async () => {
  const first = await render(panels);
  // Gives 0 while the panel is not in the page, so that polling goes on instead of throwing.
  const chatWidth = () => document.querySelector("#chat")?.getBoundingClientRect().width ?? 0;
  // A precision of -1 allows a difference of less than 5 pixels, which leaves room for the divider
  // between the two halves of 800.
  await expect.poll(chatWidth).toBeCloseTo(400, -1);
  await userEvent.tab();
  await expect.element(first.getByRole("separator")).toHaveFocus();
  await userEvent.keyboard("{ArrowLeft}{ArrowLeft}{ArrowLeft}");
  await expect.poll(chatWidth).toBeLessThan(350);
  // The panels slide to their new size.
  await expect.poll(() => document.getAnimations().length).toBe(0);
  // Read only after the slide has ended; a width taken midway would not match the saved one.
  const width = chatWidth();
  await first.unmount();

  await render(panels);
  await expect.poll(chatWidth).toBeCloseTo(width, 0);
});
