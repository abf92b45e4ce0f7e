import { browserSearchUrl } from "#bridge/shared/browser-addresses.ts";
import type { ToolCall } from "../tool-set/tool.ts";
import { askBeforeOpening, askBeforeSending } from "../tools/composed-texts.ts";
import { isPreviewOf } from "../tools/own-preview.ts";
import { homePage } from "./embedded/addresses.ts";
import { writesText } from "./embedded/input.ts";
import { asText, type OperationArgs } from "./vocabulary.ts";

/** Asks before an operation sends what the model has composed. `page` is null where it is unknown. */
export async function askBeforeOperation(
  { name, args, page }: { name: string; args: OperationArgs; page: URL | null },
  call: ToolCall,
): Promise<void> {
  const url = asText(args.url);
  const text = asText(name === "send_keys" ? args.keys : args.text);
  const isOwnPage = page !== null && isPreviewOf(call.appId, page);
  if (name === "go_to_url" || name === "open_tab") {
    if (!url.startsWith(browserSearchUrl("", homePage())))
      await askBeforeOpening(url, call, { inBrowser: true });
  } else if (name === "execute_js") {
    // In agent mode the model writes the scripts of that page anyway.
    if (!isOwnPage || call.chatMode !== "local-agent")
      await call.ask({
        description: "Run a script in a page.",
        shown: { script: asText(args.code) },
      });
  } else if (["input_text", "send_keys", "answer_dialog"].includes(name) && writesText(text)) {
    // A page reads what is typed before anything is sent. Searching is for everybody.
    if (page?.origin !== new URL(homePage()).origin) await askBeforeSending(page, text, call);
  }
}
