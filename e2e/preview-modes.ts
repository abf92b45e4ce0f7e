import type { Page } from "@playwright/test";

/** Opens a mode of the preview panel, from the menu where its button has no space in the header. */
export async function openPreviewMode(page: Page, mode: string): Promise<void> {
  const button = page.getByTestId(`${mode}-mode-button`);
  const item = button.and(page.getByRole("menuitem"));
  // One click for both: a header that has just appeared may still move the button into the menu.
  await button.or(page.getByTestId("preview-mode-overflow-button")).first().click();
  await item
    .or(button.and(page.locator("[aria-pressed=true]")))
    .first()
    .waitFor();
  if (await item.isVisible()) await item.click();
}
