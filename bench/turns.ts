/*
 * Times chat turns in the host against a model server on a worker thread. The worker first posts
 * its port and then one message for each chat request, and these notices mark when a request has
 * arrived. Three measurements go through that server: the delay before a request, a whole long
 * answer, and eight answers at once. The last one needs no server and feeds a streamed answer
 * directly, at two lengths.
 */
import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { createOpenAICompatible } from "@ai-sdk/openai-compatible";
import { streamText } from "ai";
import { chatStreamContract } from "#bridge/contracts/chat-stream.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { applyPatch, hashText } from "#bridge/shared/chat-turns/streaming-patch.ts";
import { encodeValue } from "#bridge/shared/transport/codec.ts";
import { StreamedAnswer } from "#host/chat/stream/streamed-answer.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { lengthOnlyTextOutput } from "#host/models/text-stream.ts";
import { TestChat } from "#testing/chat.ts";
import { benchHost } from "./host.ts";
import { compare, type Figure, longestWait, median, timed } from "./measure.ts";

const longPrompt = "A long answer";

/** Encodes chunks as the bridge does, but keeps none: their garbage would be charged to the host. */
class ForgetfulWindow extends TestWindow {
  override send(channel: string, payload?: unknown): void {
    // Only chunks are dropped after encoding; other channels go on to the base class.
    if (channel === chatStreamContract.events.chunk.channel) encodeValue(payload);
    else super.send(channel, payload);
  }
}

/** A turn on the wired host, against a model server that answers as fast as it can. */
export async function benchmarkTurns(): Promise<Figure[]> {
  const server = new Worker(new URL("./turns-server.ts", import.meta.url));
  const [port] = (await once(server, "message")) as [number];
  // Without a listener, the notices of earlier requests would be kept for the next one.
  server.on("message", () => {});
  process.env.OLLAMA_HOST = `http://127.0.0.1:${port}`;
  const host = await benchHost();
  writeSettings({ selectedModel: { provider: "ollama", name: "fast" }, defaultChatMode: "build" });
  const window = new ForgetfulWindow();
  const openChat = (appId: number) => TestChat.open(window, host.addChat(appId));

  try {
    const code = "export const answer = 42;\n".repeat(80);
    // Spreads the files over 20 folders of ten: part 0 and part 20 both land in `src/0`.
    const files = Array.from({ length: 200 }, (_, n) => [`src/${n % 20}/part-${n}.ts`, code]);
    const large = host.addApp(Object.fromEntries(files) as Record<string, string>).id;
    const delays: number[] = [];
    for (let run = 0; run < 9; run++) {
      const chat = await openChat(large);
      // The wait for the notice must begin before the message is sent, or the notice could pass
      // unheard. It ends when the server has read the request, so the rest of the turn does not
      // count.
      const requested = timed(() => once(server, "message"));
      await chat.send("Hello");
      delays.push(await requested);
    }

    const small = host.addApp().id;
    // Both sides send the same prompt text, which makes the server give both the same long answer.
    const wholeTurn = await compare(
      "a 200 KB answer through a turn | bare provider client",
      async () => (await openChat(small)).send(longPrompt),
      () => streamBare(`http://127.0.0.1:${port}/v1`),
    );

    // Eight is also the number of requests that the server collects before it answers those asked
    // for together; with fewer chats the turns would hang.
    const chats = await Promise.all(Array.from({ length: 8 }, () => openChat(small)));
    const waits: number[] = [];
    for (let run = 0; run < 3; run++) {
      const turns: Promise<unknown>[] = [];
      for (const chat of chats) {
        turns.push(chat.send(`${longPrompt}, together`));
        // Each request is in before the next chat sends. The server holds all answers until the
        // eighth, so the work of starting the turns is mostly over when the wait is measured.
        await once(server, "message");
      }
      waits.push(await longestWait(() => Promise.all(turns)));
    }
    // The aim of 2 is only a default: a figure's own aim is spread over it, so 100 and 50 stay.
    return [
      await comparePieces(),
      wholeTurn,
      { what: "intent to model request, 200 files", ours: median(delays), unit: "ms", aim: 100 },
      {
        what: "longest wait of others while 8 chats stream",
        ours: median(waits),
        unit: "ms",
        aim: 50,
      },
    ].map((figure) => ({ aim: 2, ...figure }));
  } finally {
    // A worker that still listens would keep the process alive.
    await server.terminate();
  }
}

async function streamBare(baseURL: string): Promise<void> {
  const model = createOpenAICompatible({ name: "bare", baseURL })("fast");
  const { stream } = streamText({ model, prompt: longPrompt, output: lengthOnlyTextOutput() });
  // The stream reports a failure as a part instead of throwing. Unless it is thrown here, a failed
  // request would count as a very fast answer.
  for await (const part of stream) if (part.type === "error") throw part.error;
}

/** From the host's answer to the window's copy. */
async function comparePieces(): Promise<Figure> {
  // Tags are cut in the middle, and the code holds a bare `<`, so the answer has to cope with
  // unfinished tags at the ends of pieces.
  const pieces = ["<velkrin-studio-", 'write path="a">', "const a = 1 < 2;", "</velkrin-studio"];
  const cost = async (length: number) => {
    let copy = hashText("");
    const answer = new StreamedAnswer({
      // Every patch is applied to the copy at once, so the time includes the receiving side, and
      // each patch meets the text that the one before it left.
      send: (patch) => void (copy = applyPatch(copy, patch)!),
      store() {},
    });
    // The long beginning is added before the clock starts; only the forty small pieces are timed.
    answer.append("x".repeat(length));
    const count = 40;
    const time = await timed(() => {
      for (let n = 0; n < count; n++) answer.append(pieces[n % pieces.length]!);
    });
    answer.close();
    // From milliseconds for all pieces to microseconds for one: 2 ms for 40 pieces is 50 µs.
    return (time * 1000) / count;
  };
  const ours: number[] = [];
  const bare: number[] = [];
  for (let run = 0; run < 200; run++) {
    ours.push(await cost(200_000));
    bare.push(await cost(2000));
  }
  const what = "a piece at 200 KB of answer | at 2 KB";
  return { what, ours: median(ours), bare: median(bare), unit: "µs" };
}
