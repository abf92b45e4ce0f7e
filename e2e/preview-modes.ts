import type { Page } from "@playwright/test";

/** Opens a mode of the preview panel, from the menu where its button has no space in the header. */
export async function openPreviewMode(page: Page, mode: string): Promise<void> {
  const button = page.getByTestId(`${mode}-mode-button`);
  const menu = page.getByTestId("preview-mode-overflow-button");
  await button.or(menu).first().waitFor();
  if (!(await button.isVisible())) await menu.click();
  await button.click();
}
