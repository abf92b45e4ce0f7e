/*
 * Renders a slide in a real browser and checks the computed text colours. The same white text
 * stands once over a dark panel and once on the bare slide, so only what lies behind it can make
 * the difference.
 */
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import type { Shape } from "#bridge/shared/office/presentation-tree.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { ScaledSlide } from "./slide-canvas.tsx";

const white = { type: "solid", color: "FFFFFF" } as const;
const shapeAt = (x: number, fields: Partial<Shape>) => ({
  shape: { x, y: 0, width: 400, height: 100, ...fields },
});
const whiteText = (text: string) => ({
  textBody: { paragraphs: [{ children: [{ text, fill: white }] }] },
});

// The panel spans 0 to 400, so it holds the first text's centre at 200 but not the second's at
// 700.
test("a text's colour is made readable on the shape behind it, not only on the slide", async () => {
  const children = [
    shapeAt(0, { fill: { type: "solid", color: "0F172A" } }),
    shapeAt(0, whiteText("On the panel")),
    shapeAt(500, whiteText("Beside it")),
  ];
  await renderWithToasts(() => (
    <ScaledSlide slide={{ children }} size={{ width: 960, height: 540 }} scale={1} />
  ));
  await expect.element(page.getByText("On the panel")).toHaveStyle({ color: "#FFFFFF" });
  await expect.element(page.getByText("Beside it")).toHaveStyle({ color: "#0F172A" });
});
