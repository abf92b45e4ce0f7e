import type { BrowserCommands } from "../types.ts";

/** Puts a picture of a page on the clipboard; false when the browser renders none. */
export async function copyPicture(page: BrowserCommands): Promise<boolean> {
  const { data } = await page.send("Page.captureScreenshot", { format: "png" });
  if (!data) return false;
  // The page writes it: there is no other way to the clipboard that works on every desktop.
  const { exceptionDetails } = await page.send("Runtime.evaluate", {
    expression: `(async () => {
      const picture = await (await fetch("data:image/png;base64,${data}")).blob();
      await navigator.clipboard.write([new ClipboardItem({ [picture.type]: picture })]);
    })()`,
    awaitPromise: true,
    userGesture: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
  return true;
}
