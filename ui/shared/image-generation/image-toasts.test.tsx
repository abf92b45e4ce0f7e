/*
 * Checks in a browser that progress and result replace each other, and that a failure leaves no
 * progress behind. Each test gets its own instance and hands it events directly, without a host.
 */
import { expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { ImageGenerationToasts } from "./image-toasts.tsx";

const result = { fileName: "fox.png", appId: 1, appName: "Shop" };
/**
 * Matches part of a text, so "Generating" finds the wording for one image as well as that for
 * several.
 */
const text = (content: string) => expect.element(page.getByText(content, { exact: false }));

async function start() {
  await renderWithToasts(() => null);
  return new ImageGenerationToasts(vi.fn());
}

test("a result takes the place of the progress, which returns with the jobs that are left", async () => {
  const toasts = await start();
  toasts.present({ type: "progress", pendingCount: 2 });
  await text("Generating 2 images…").toBeVisible();
  toasts.present({ type: "succeeded", result, pendingCount: 1 });
  await text("Saved to Shop").toBeVisible();
  await text("Generating").not.toBeInTheDocument();
  await page.getByRole("button", { name: "Close" }).click();
  // The count of 1 came with the success event, and no further event was needed to bring the
  // progress back.
  await text("Generating image…").toBeVisible();
  await text("Image ready").not.toBeInTheDocument();
  toasts.dismiss();
  await text("Generating").not.toBeInTheDocument();
});

test("a job that fails at once leaves only its error", async () => {
  const toasts = await start();
  toasts.present({ type: "progress", pendingCount: 1 });
  // With no jobs pending, the progress goes in the same call that shows the error.
  toasts.present({ type: "failed", message: "No model", pendingCount: 0 });
  await text("No model").toBeVisible();
  await text("Generating").not.toBeInTheDocument();
});
