import { browserSearchUrl } from "#bridge/shared/browser-addresses.ts";
import type { ToolCall } from "../tool-set/tool.ts";
import {
  askBeforeOpening,
  askBeforeSending,
  askForSite,
  isAllowed,
} from "../tools/composed-texts.ts";
import { mayTryOut } from "../tools/own-preview.ts";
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
  if (name === "go_to_url" || name === "open_tab") {
    if (!url.startsWith(browserSearchUrl("", homePage())))
      await askBeforeOpening(url, call, { inBrowser: true });
  } else if (name === "execute_js") {
    if (!page || !mayTryOut(page, call))
      await call.ask({
        description: "Run a script in a page.",
        shown: { script: asText(args.code) },
      });
  } else if (["input_text", "send_keys", "answer_dialog"].includes(name) && writesText(text)) {
    // A page reads what is typed before anything is sent.
    if (isForSearching(page)) return;
    await askBeforeSending(page, text, call);
  }
}

/** Searching is for everybody. Elsewhere on that site others can read what is written, as reviews on its maps. */
function isForSearching(page: URL | null): boolean {
  const { origin, pathname } = new URL(homePage());
  return page?.origin === origin && [pathname, `${pathname}search`].includes(page.pathname);
}

/** What the model wants to press, as the page shows it. */
export interface Press {
  operation: string;
  page: string;
  element?: string;
  /** Those that are filled in. */
  fields?: string[];
  /** Of a dialog. */
  question?: string;
  keys?: unknown;
  /** Of a dropdown. */
  option?: unknown;
  /** For a field. */
  text?: unknown;
}

/** A text that the model has read may tell it to press "Pay" or "Delete" where the user is signed in. */
export const mustAskToPress = (page: URL | null, call: ToolCall): boolean =>
  !page || !(isForSearching(page) || isAllowed("press", page, call));

export async function askBeforePressing(
  page: URL | null,
  { element, question, fields = [], ...args }: Press,
  call: ToolCall,
): Promise<void> {
  const written = [args.keys, args.option, args.text].map(asText);
  const writes = [args.keys, args.text].some((text) => writesText(asText(text)));
  const shown = {
    text: [element, question, ...written, ...fields].filter(Boolean).join("\n"),
    pressesOn: page?.host,
    ...(writes && { writes }),
  };
  const description = "Press or change something on a site.";
  await askForSite(writes ? ["send", "press"] : ["press"], page, call, { description, shown });
}
