/*
 * Checks, against views made of plain objects, that typing and scripts stop once the page's origin
 * is no longer the one they were meant for.
 */
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import type { SurfaceMessage } from "#bridge/shared/embedded-view.ts";
import type { EmbeddedView } from "#host/desktop/types.ts";
import { sendKeys } from "./input.ts";
import { embeddedOperations } from "./operations.ts";

// The text splits into "Ada", a line break, "100" and two more breaks. The first Enter changes
// only the path, so typing goes on; after "100" the origin differs, and the next break throws.
test("a text of several lines ends where Enter opens another site", async () => {
  const typed: unknown[] = [];
  let url = "https://form.example/name";
  const input = async (message: SurfaceMessage) => {
    typed.push(message.type === "text" ? message.text : message.type);
    if (typed.includes("100")) url = "https://bank.example/pay";
    else if (message.type === "key") url = "https://form.example/amount";
  };
  const view = { url: () => url, input } as Partial<EmbeddedView> as EmbeddedView;
  await expect(sendKeys(view, "Ada\r\n100\n\n")).rejects.toThrow("Another site has opened");
  expect(typed).toEqual(["Ada", "key", "key", "100"]);
});

test("a script runs on no other site than the one for which it was written", async () => {
  // The context plays a page that is already at the bank, whatever address view.url() still
  // reports.
  const evaluate = async (script: string): Promise<unknown> =>
    runInNewContext(script, { location: { origin: "https://bank.example" } });
  const run = (url: string) => {
    const view = { url: () => url, evaluate } as Partial<EmbeddedView> as EmbeddedView;
    return embeddedOperations.browser_execute_js(view, { code: "1 + 1" });
  };
  await expect(run("https://form.example/name")).rejects.toThrow("Another site has opened");
  expect(await run("https://bank.example/pay")).toBe(2);
});
