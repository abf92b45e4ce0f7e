import { browserEvents } from "#bridge/contracts/browser.ts";
import type { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { parseJson } from "#bridge/shared/json.ts";
import type { TestHost } from "#testing/host.ts";
import { KnownFiles } from "#host/chat/known-files/known-files.ts";
import { buildLocalAgentTools } from "../../tool-set/build-tools.ts";
import type { LocalAgentToolOptions } from "../../tool-set/options.ts";
import type { AgentTool } from "../../tool-set/tool.ts";

interface TurnOptions extends Partial<
  Pick<
    LocalAgentToolOptions,
    "chatId" | "requestId" | "requestToolConsent" | "onToolCallBegun" | "agentTaskContext"
  >
> {
  window?: TestWindow;
}

/** The browser tool of a turn, which a window has started. */
export function startBrowserTurn(
  host: TestHost,
  browserTool: AgentTool,
  appId = 1,
  {
    chatId = 1,
    requestId = "test-turn",
    window = host.openWindow(),
    requestToolConsent = async () => true,
    onToolCallBegun = () => {},
    agentTaskContext,
  }: TurnOptions = {},
) {
  const { browser_automation: tool } = buildLocalAgentTools([browserTool], {
    inFolder: async (work) => work(host.home),
    appId,
    chatId,
    requestId,
    knownFiles: new KnownFiles(),
    chatMode: "local-agent",
    sender: window,
    readConsents: () => ({}),
    requestToolConsent,
    onToolCallBegun,
    ...(agentTaskContext && { agentTaskContext }),
    prompt: "",
    onFilesChanged() {},
  });
  const call = async (input: object, abortSignal?: AbortSignal) =>
    String(await tool?.execute(input, { abortSignal, toolCallId: "call" }));
  const run = (name: string, args?: object) => call({ action: "run", tool: name, args });
  return {
    window,
    call,
    run,
    /** The output as a value, without the mark of what a page says; a failure stays a text. */
    async result(name: string, args?: object): Promise<unknown> {
      const output = (await run(name, args)).replace(
        /^<outside-text .*>\n|\n<\/outside-text>$/g,
        "",
      );
      return parseJson(output) ?? output;
    },
    events: () => window.received(browserEvents.automation.channel),
  };
}
