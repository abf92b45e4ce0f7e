import { afterEach, beforeEach, expect } from "vitest";
import type { CodeReturn } from "#bridge/shared/preview-page/messages.ts";
import { handled, next, page, panel, post, renewStorage, startTestPage } from "./test-page.ts";

export const people = '[{"name":"Anna"},{"name":"Ben"}]';
export const readOrders = () => page.evaluate("localStorage.orders");

/** Asks again where the page has just been loaded anew. */
export const whenKept = () =>
  expect
    .poll(() => page.evaluate(`navigator.locks.request("morvint-kept", () => true)`))
    .toBe(true);

/**
 * As `startTestPage`, with a storage of its own for each test: the browser may never answer a page where another one has
 * ended as it kept something, or where the storage was just deleted.
 */
export function startEntriesPage(): void {
  startTestPage();
  // A page has long begun when the user first enters something.
  beforeEach(judgeNow);
  afterEach(renewStorage);
}

/** Enters a list as a user does, and runs code that has come since. */
export async function enterAndChange(script: string, isNewCode = true): Promise<void> {
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("orders", '${people}')`);
  // New code comes long after the page has begun.
  await judgeNow();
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
/** The page judges its code only after a moment, which this ends. */
export const judgeNow = () => page.evaluate("judgeNow()").then(whenKept);

async function waitForOffers(condition: string): Promise<void> {
  const isTold = `((offers) => ${condition})(
    received.findLast(({ type }) => type === "morvint-page-lacks-entries")?.copies ?? [])`;
  await expect.poll(() => judgeNow().then(() => panel.evaluate(isTold))).toBe(true);
}

/** Of the lists that the user is offered, one must have this text. */
export const waitForOffer = (text = "") =>
  waitForOffers(`offers.some(({ example }) => example.includes("${text}"))`);
export const waitForNoOffer = () => waitForOffers("offers.length === 0");

export async function listCopies() {
  await post({ type: "morvint-list-copies" });
  return (await next("morvint-page-has-copies")).copies;
}

/**
 * Does what makes the page load itself anew, and waits for the next one. Until then the former one answers, too, but
 * saves nothing any more.
 */
export async function reloadBy(act: () => Promise<unknown>): Promise<void> {
  const reloaded = page.waitForNavigation();
  await act();
  await reloaded;
}

/** As the user finds them under "Earlier Entries". */
export async function askForCopy(text: string): Promise<void> {
  const { copy, name } = (await listCopies()).find(({ example }) => example.includes(text))!;
  await panel.evaluate("received.splice(0)");
  await post({ type: "morvint-bring-copy-back", copy, name });
}

export const bringBack = (text: string) => reloadBy(() => askForCopy(text));

type Return = Omit<CodeReturn, "isRedo"> & { isRedo?: boolean };
const tellReturn = (codeReturn: Return) =>
  post({ type: "morvint-code-went-back", isRedo: false, ...codeReturn });

/** Tells the page of an undo, redo or restore that changes its entries. */
export const returnCode = (codeReturn: Return, goOn?: () => Promise<unknown>) =>
  reloadBy(() => tellReturn(codeReturn).then(goOn));

/** Tells the page of one that leaves them as they are. */
export async function returnCodeOnly(codeReturn: Return): Promise<void> {
  await tellReturn(codeReturn);
  await handled();
  await whenKept();
}
