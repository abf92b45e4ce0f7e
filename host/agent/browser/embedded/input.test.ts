import { expect, test } from "vitest";
import type { SurfaceMessage } from "#bridge/shared/embedded-view.ts";
import type { EmbeddedView } from "#host/desktop/types.ts";
import { sendKeys } from "./input.ts";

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
