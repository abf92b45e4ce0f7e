import type { Tool } from "@modelcontextprotocol/server";
import { runRecipeNote } from "../vocabulary.ts";

type Properties = NonNullable<Tool["inputSchema"]["properties"]>;

const prefix =
  "[Real Chrome browser via the Tessorin extension — use only when the user explicitly asks you to act on a real website/browser; not this app's own preview.] ";

const text = (description: string) => ({ type: "string", description });
const number = (description: string) => ({ type: "number", description });

function tool(
  name: string,
  description: string,
  required: Properties = {},
  optional: Properties = {},
): Tool {
  const properties = { intent: text("Purpose of this action"), ...required, ...optional };
  return {
    name,
    description: prefix + description,
    inputSchema: { type: "object", properties, required: Object.keys(required) },
  };
}

const url = text("An http or https address");
const index = number("The element's index in the latest read_page");
const scrolled = { index: number("The index of a scrollable element; else the whole page") };
const tabId = number("The id of the tab");
const domain = text("The site's host name");

export const tessorinTools: Tool[] = [
  tool("go_to_url", "Open an address in the current tab.", { url }),
  tool("search_google", "Search Google in the current tab.", { query: text("What to search for") }),
  tool(
    "read_page",
    "List the page's interactive elements with their indexes. Call it again after every change of the page.",
  ),
  tool("click_element", "Click an element.", { index }),
  tool("input_text", "Type into a field.", { index, text: text("What to type") }),
  tool("go_back", "Go back to the previous page."),
  tool("wait", "Wait, only when the user asks for it.", {}, { seconds: number("3 by default") }),
  tool("scroll_to_percent", "Scroll to a position.", { percent: number("0 to 100") }, scrolled),
  tool("scroll_to_top", "Scroll to the top.", {}, scrolled),
  tool("scroll_to_bottom", "Scroll to the bottom.", {}, scrolled),
  tool("previous_page", "Scroll up by one screen.", {}, scrolled),
  tool("next_page", "Scroll down by one screen.", {}, scrolled),
  tool("scroll_to_text", "Scroll to where a text first appears.", { text: text("What to find") }),
  tool("send_keys", "Press keys in the focused element.", {
    keys: text("Such as Enter or Control+A"),
  }),
  tool("get_dropdown_options", "List the options of a native dropdown.", { index }),
  tool("select_dropdown_option", "Choose an option of a native dropdown.", {
    index,
    option: text("Its exact text or value"),
  }),
  tool("execute_js", "Run JavaScript in the page and return its value.", {
    code: text("The code"),
  }),
  tool("cache_content", "Read the text of the page."),
  tool("open_tab", "Open an address in a new tab.", { url }),
  tool("switch_tab", "Switch to another tab.", { tabId }),
  tool("close_tab", "Close a tab.", { tabId }),
  tool("done", "Finish the task. A successful task is saved as a recipe.", {
    text: text("The task, in words that would also fit its next run"),
    success: { type: "boolean" },
  }),
  tool("find_recipe", "List the saved recipes of a site. Try this first for a task that repeats.", {
    domain,
  }),
  tool(
    "run_recipe",
    `Replay a saved recipe by its fingerprint, or a list of steps. Of a recipe: ${runRecipeNote}`,
    {},
    {
      fingerprint: text("From find_recipe"),
      variables: { type: "object", description: "A text for each variable of the recipe" },
      steps: {
        type: "array",
        items: {
          type: "object",
          properties: { tool: { type: "string" }, args: { type: "object" } },
          required: ["tool"],
        },
      },
      save_as: {
        type: "object",
        description: "Saves the steps so far as a recipe when the replay completes",
        properties: { instruction: text("The task"), domain },
        required: ["instruction", "domain"],
      },
    },
  ),
];

export const isTessorinTool = (name: string) => tessorinTools.some((one) => one.name === name);
