/*
 * Runs a model service whose answers are computed from the request instead of scripted. The last
 * user message becomes a title, and the title becomes a page. How the page is delivered depends on
 * the tools that the request offers, and a tool's result ends the exchange.
 */
import type { ChatCompletionRequest, FixtureResponse } from "@copilotkit/aimock";
import { ModelService } from "./models.ts";
import { ServiceServer } from "./server.ts";

const pagePath = "src/pages/Index.tsx";

/** Starts the local services with a model that writes each prompt onto the app's first page. */
export async function startDemoServices(): Promise<{
  env: Record<string, string>;
  stop(): Promise<void>;
}> {
  const models = new ModelService();
  models.mock.on({}, reply, { latency: 15 });
  const server = await new ServiceServer(models).start();
  return { env: { ...server.env, OPENAI_API_KEY: "demo" }, stop: () => server.stop() };
}

function reply({ messages, tools = [] }: ChatCompletionRequest): FixtureResponse {
  // Without this, the answer to a tool's result would be the same tool call again, without end.
  if (messages.at(-1)?.role === "tool") return { content: "Done. The preview shows the result." };
  const content = messages.findLast(({ role }) => role === "user")?.content;
  const text = typeof content === "string" ? content : (content?.[0]?.text ?? "");
  // The first line, cut to 60 characters.
  const title = text.split("\n", 1)[0]?.slice(0, 60) ?? "";
  // As a JSON string within braces, a title with quotes or `<` is still valid JSX.
  const page = `export default function Index() {
  return <h1 className="p-12 text-4xl font-bold">{${JSON.stringify(title)}}</h1>;
}
`;
  // Undefined where the tool is not offered, so that `??` moves on: first the plan, then the file,
  // then plain text with a write tag.
  const call = (name: string, input: object) =>
    tools.some((tool) => tool.function.name === name)
      ? { toolCalls: [{ name, arguments: JSON.stringify(input) }], finishReason: "stop" }
      : undefined;
  return (
    call("write_plan", {
      title,
      summary: "One page.",
      plan: `## Steps\n\n1. Write \`${pagePath}\`.`,
    }) ??
    call("write_file", { file_path: pagePath, content: page }) ?? {
      content: `I will put that on the first page.

<velkrin-studio-write path="${pagePath}" description="The first page">
${page}</velkrin-studio-write>`,
    }
  );
}
