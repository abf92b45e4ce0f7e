import { next, page, panel, post } from "./test-page.ts";

export const people = '[{"name":"Anna"},{"name":"Ben"}]';
export const readOrders = () => page.evaluate("localStorage.orders");

/** What the page does there meanwhile would never end. */
export const forgetEntries = () =>
  page.evaluate(`sessionStorage.clear(), navigator.locks.request("morvint-kept", () =>
    navigator.storageBuckets.delete("morvint-kept"))`);

export const whenKept = () => page.evaluate(`navigator.locks.request("morvint-kept", () => {})`);

/** Enters a list as a user does, and runs code that has come since. */
export async function enterAndChange(script: string, isNewCode = true): Promise<void> {
  await forgetEntries();
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("orders", '${people}')`);
  if (isNewCode) await page.addScriptTag({ url: `/menu.js?t=${Date.now() + 1}` });
  else await page.goto(page.url());
  // The click must come after the script: a browser may take it first.
  await page.evaluate(`new Promise((hasRun) => {
    const read = () => JSON.parse(localStorage.getItem("orders"));
    const save = (value) => localStorage.setItem("orders", JSON.stringify(value));
    const commitDoubleInvokeEffectsInDEV = () => save(read());
    setTimeout(() => {
      setTimeout(hasRun);
      ${script}
    });
  })`);
  await page.click("text=First");
}

export const changeCode = (at = Date.now() + 1) => page.addScriptTag({ url: `/menu.js?t=${at}` });
export const isErrorTold = `received.some(({ type }) => type === "iframe-sourcemapped-error")`;
/** Of the entries that the user misses, one must have this text. */
export const waitForLoss = (text = "") =>
  panel.waitForFunction(
    `received.some(({ examples = [] }) => examples.some((one) => one.includes("${text}")))`,
  );
export const waitForNoLoss = () =>
  panel.waitForFunction("received.some(({ examples }) => examples?.length === 0)");

export async function listCopies() {
  await post({ type: "morvint-list-copies" });
  return (await next("morvint-page-has-copies")).copies;
}

/** As the user finds them under "Earlier Entries". */
export async function bringBack(text: string): Promise<void> {
  const { copy } = (await listCopies()).find(({ example }) => example.includes(text))!;
  await panel.evaluate("received.splice(0)");
  await post({ type: "morvint-bring-copy-back", copy });
}
