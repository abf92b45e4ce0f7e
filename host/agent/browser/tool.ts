import { z } from "zod";
import { defineTool } from "../tool-set/tool.ts";
import type { BrowserAutomation, BrowserAutomationServices } from "./automation.ts";

/** One tool with a dispatcher, so that turns without a website do not carry two dozen schemas. */
export function createBrowserAutomationTool(services: BrowserAutomationServices) {
  let automation: Promise<BrowserAutomation> | undefined;
  return defineTool({
    name: "browser_automation",
    description:
      "Embedded browser automation. First call action=discover when a task needs a website. It returns the available operations and the mapped-element workflow. Then call action=run with one operation at a time. After navigation or a page change, run read_page before click/input. This is direct Studio browser control; Tessorin's optional external bridge is not needed.",
    input: z.object({
      // Any other text gets a reply of its own below.
      action: z.string().meta({
        enum: ["discover", "run"],
        description: "Use discover first, then run for browser operations.",
      }),
      tool: z
        .string()
        .optional()
        .describe(
          "Operation for run: go_to_url, search_google, read_page, click_element, input_text, go_back, wait, tab controls, scrolling, keys, dropdowns, execute_js, cache_content, find_recipe, run_recipe, or done.",
        ),
      args: z
        .looseObject({})
        .optional()
        .describe(
          "Operation arguments: go_to_url {url}; search {query}; click {index}; input {index,text}; others {}.",
        ),
    }),
    failure: () => "Browser automation failed",
    async run({ action, tool = "", args = {} }, { sender, abortSignal }) {
      if (action === "discover")
        return JSON.stringify((await import("./vocabulary.ts")).discoveryDocument);
      if (action !== "run")
        return "Use action=discover to load browser capabilities, or action=run with tool and args.";
      automation ??= import("./automation.ts").then(
        ({ BrowserAutomation }) => new BrowserAutomation(services),
      );
      const window = sender?.isDestroyed() ? undefined : sender;
      return (await automation).run(tool, args, { window, abortSignal });
    },
  });
}
