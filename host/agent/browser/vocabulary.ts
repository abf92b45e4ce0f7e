import type { EmbeddedOperationName } from "./embedded/operations.ts";

export type OperationArgs = Record<string, unknown>;

export interface BrowserOperation {
  /** For the model, in recipes, and for the extension. */
  name: string;
  alias?: string;
  embedded: EmbeddedOperationName;
  /** The extension has no such tool. */
  isEmbeddedOnly?: true;
  /** As the model is told. */
  args: string;
  note?: string;
}

const pageOperations: BrowserOperation[] = [
  { name: "go_to_url", embedded: "browser_go_to_url", args: "{url}" },
  { name: "search_google", alias: "search", embedded: "browser_search", args: "{query}" },
  {
    name: "read_page",
    embedded: "browser_read_page",
    args: "{}",
    note: "labels visible interactive elements with indexes",
  },
  { name: "click_element", alias: "click", embedded: "browser_click", args: "{index}" },
  { name: "input_text", alias: "input", embedded: "browser_input", args: "{index,text}" },
  { name: "go_back", alias: "back", embedded: "browser_back", args: "{}" },
  { name: "forward", embedded: "browser_forward", isEmbeddedOnly: true, args: "{}" },
  { name: "reload", embedded: "browser_reload", isEmbeddedOnly: true, args: "{}" },
  {
    name: "wait",
    embedded: "browser_wait",
    args: "{seconds}",
    note: "only when explicitly requested",
  },
  { name: "scroll_to_percent", embedded: "browser_scroll_to_percent", args: "{percent,index?}" },
  { name: "scroll_to_top", embedded: "browser_scroll_to_top", args: "{index?}" },
  { name: "scroll_to_bottom", embedded: "browser_scroll_to_bottom", args: "{index?}" },
  { name: "previous_page", embedded: "browser_previous_page", args: "{index?}" },
  { name: "next_page", embedded: "browser_next_page", args: "{index?}" },
  { name: "scroll_to_text", embedded: "browser_scroll_to_text", args: "{text}" },
  { name: "send_keys", embedded: "browser_send_keys", args: "{keys}" },
  { name: "get_dropdown_options", embedded: "browser_get_dropdown_options", args: "{index}" },
  {
    name: "select_dropdown_option",
    embedded: "browser_select_dropdown_option",
    args: "{index,option}",
  },
  {
    name: "answer_dialog",
    embedded: "browser_answer_dialog",
    isEmbeddedOnly: true,
    args: "{accept,text?}",
    note: "for an alert, confirm or prompt of the page",
  },
  { name: "execute_js", embedded: "browser_execute_js", args: "{code}" },
  {
    name: "cache_content",
    embedded: "browser_cache_content",
    args: "{}",
    note: "returns the text of the page",
  },
  { name: "open_tab", embedded: "browser_open_tab", args: "{url}" },
  {
    name: "switch_tab",
    embedded: "browser_switch_tab",
    args: "{tabId}",
    note: "goes back from a window that a page has opened",
  },
  { name: "close_tab", embedded: "browser_close_tab", args: "{tabId}" },
];

const done: BrowserOperation = {
  name: "done",
  embedded: "browser_done",
  args: "{text,success}",
  note: "always call this to finish; success saves the recipe",
};

export function findBrowserOperation(tool: string): BrowserOperation | undefined {
  return [...pageOperations, done].find(({ name, alias }) => tool === name || tool === alias);
}

/** For the model: a button may say "Red", and no variable tells of it. */
export const runRecipeNote =
  "It opens the pages and fills in their fields, presses nothing, and tells which steps are left to you.";

const describe = ({ name, args, note }: BrowserOperation) => ({ tool: name, args, note });

export const discoveryDocument = {
  operations: [
    ...pageOperations.map(describe),
    { tool: "find_recipe", args: "{domain?}" },
    { tool: "run_recipe", args: "{fingerprint,variables?}", note: runRecipeNote },
    describe(done),
  ],
  workflow: [
    "find_recipe first for a repeatable domain task",
    "go_to_url or search_google",
    "read_page",
    "click_element or input_text using the latest mapped index",
    "read_page again after navigation",
    "leave cookie banners alone: behind them, pages can be read and links opened, and the user is asked before anything else is pressed on a site",
    "done when the task is complete",
  ],
};

/** Models are loose with types: a missing value is the empty text, a number is its digits. */
export function asText(value: unknown): string {
  if (value === undefined || value === null) return "";
  return typeof value === "string" ? value : JSON.stringify(value);
}

/** Unless it is refused, a dialog is accepted. */
export const acceptsDialog = ({ accept }: OperationArgs): boolean =>
  accept !== false && accept !== "false";
