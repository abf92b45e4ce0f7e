import { z } from "zod";
import { findSubmissionGate } from "../missions/gate.ts";
import { defineTool, ToolFailure } from "../tool-set/tool.ts";
import type { BrowserAutomation, BrowserAutomationServices } from "./automation.ts";

/** One tool with a dispatcher, so that turns without a website do not carry two dozen schemas. */
export function createBrowserAutomationTool(services: BrowserAutomationServices) {
  let automation: Promise<BrowserAutomation> | undefined;
  return defineTool({
    name: "browser_automation",
    effect: "reads",
    mayAsk: true,
    beginsItself: true,
    summary:
      "Discover and run mapped-element operations in Studio's embedded browser. The single dispatcher keeps browser schemas out of unrelated requests.",
    description:
      "Use websites in the embedded browser. Call it with action discover first: it tells the operations. Then run them one at a time, and read_page after each change of the page.",
    input: z.object({
      // Any other text gets a reply of its own below.
      action: z.string().meta({
        enum: ["discover", "run"],
      }),
      tool: z
        .string()
        .optional()
        .describe(
          "The operation to run, such as go_to_url, read_page, click_element or input_text.",
        ),
      args: z
        .looseObject({})
        .optional()
        .describe("Its arguments, such as {url}, {index} or {index, text}."),
    }),
    failure: () => "Browser automation failed",
    async run({ action, tool = "", args = {} }, call) {
      const { sender } = call;
      if (action === "discover")
        return JSON.stringify((await import("./vocabulary.ts")).discoveryDocument);
      if (action !== "run")
        throw new ToolFailure(
          "Use action=discover to load browser capabilities, or action=run with tool and args.",
        );
      automation ??= import("./automation.ts").then(
        ({ BrowserAutomation }) => new BrowserAutomation(services),
      );
      const window = sender?.isDestroyed() ? undefined : sender;
      const beforeSubmission = findSubmissionGate(call);
      return (await automation).run(tool, args, { window, call, beforeSubmission });
    },
  });
}
