// A model server on a thread of its own, so that its work does not count as the host's.
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { parentPort } from "node:worker_threads";

/** About one token. */
const pieceLength = 16;
const file = `<velkrin-studio-write path="src/a.ts">\n${"export const value = 1;\n".repeat(80)}</velkrin-studio-write>\n`;
const event = (choice: object) => `data: ${JSON.stringify({ choices: [choice] })}\n\n`;

function toEvents(answer: string): string {
  const pieces = answer.match(new RegExp(`.{1,${pieceLength}}`, "gs")) ?? [];
  const events = pieces.map((content) => event({ delta: { content } }));
  return events.join("") + event({ delta: {}, finish_reason: "stop" });
}

// oxlint-disable-next-line unicorn/require-post-message-target-origin -- not a window
const notify = (message: unknown) => parentPort?.postMessage(message);

const long = toEvents(file.repeat(Math.ceil(200_000 / file.length)));

/** Calls a tool for one line of a file after another, until as many tool results are in the request as asked for. */
function nextToolStep(body: string, steps: number, name: string): string {
  const step = body.split('"role":"tool"').length;
  if (step > steps) return toEvents("Done");
  const input = { file_path: "README.md", start_line_one_indexed: step };
  const call = {
    index: 0,
    id: `call-${step}`,
    function: { name, arguments: JSON.stringify(input) },
  };
  return event({ delta: { tool_calls: [call] }, finish_reason: "tool_calls" });
}

function answerTo(body: string): string {
  const [, steps, tool] = /Take (\d+) steps with (\w+)/.exec(body) ?? [];
  if (tool) return nextToolStep(body, Number(steps), tool);
  return body.includes("A long answer") ? long : toEvents("Done");
}

/** Answers that are asked for "together" begin when there are eight of them. */
const waiting: (() => void)[] = [];

const server = createServer((request, response) => {
  // Clients of local models first ask for facts that only other servers have.
  if (!request.url?.endsWith("/chat/completions")) {
    response.writeHead(404).end();
    return;
  }
  void text(request).then((body) => {
    notify("requested");
    response.writeHead(200, { "content-type": "text/event-stream" });
    waiting.push(() => response.end(answerTo(body)));
    if (body.includes("answer, together") && waiting.length < 8) return;
    for (const respond of waiting.splice(0)) respond();
  });
});
server.listen(0, "127.0.0.1", () => notify((server.address() as AddressInfo).port));
