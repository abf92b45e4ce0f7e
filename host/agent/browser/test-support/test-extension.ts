import { once } from "node:events";
import { WebSocket } from "ws";

interface ToolCall {
  id: string;
  tool: string;
  args: Record<string, unknown>;
}

/** Plays the browser extension at the bridge's socket. */
export class TestExtension {
  readonly socket: WebSocket;
  /** Oldest first. */
  readonly calls: ToolCall[] = [];
  /** The fields of the reply to a call, or null for no reply. */
  reply: (call: ToolCall) => object | null = ({ args }) => ({
    type: "tool_result",
    result: { url: args.url ?? "https://shop.test/" },
  });

  static async connect(port: number | string, origin = "chrome-extension://test") {
    const extension = new TestExtension(new WebSocket(`ws://127.0.0.1:${port}`, { origin }));
    await once(extension.socket, "open");
    return extension;
  }

  private constructor(socket: WebSocket) {
    this.socket = socket;
    socket.on("message", (data: Buffer) => {
      const call = JSON.parse(data.toString()) as ToolCall;
      this.calls.push(call);
      const reply = this.reply(call);
      if (reply) socket.send(JSON.stringify({ id: call.id, ...reply }));
    });
  }
}
