// The program of the code explorer's background process. It ends when the host disconnects.
import type { CodeExplorerReply, CodeExplorerRequest } from "../protocol.ts";
import { processCodeExplorer } from "./explore.ts";

process.title = "velkrin-studio-code-explorer";

process.on("message", ({ requestId, input }: CodeExplorerRequest) => {
  const reply: CodeExplorerReply = { requestId, ...processCodeExplorer(input) };
  process.send?.(reply);
});
