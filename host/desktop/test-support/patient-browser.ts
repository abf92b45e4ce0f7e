import { type Browser, chromium } from "@playwright/test";

/** Each wait has this long: beside other work, what takes two seconds may take thirty. */
export const patienceMs = 100_000;

/** Attaches to the browser that listens on the port. By itself, Playwright waits 30 seconds for anything. */
export async function attachToBrowser(port: string): Promise<Browser> {
  const options = { timeout: patienceMs };
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, options);
  for (const context of browser.contexts()) context.setDefaultTimeout(patienceMs);
  return browser;
}
