/*
 * Feeds browser messages to a `ProtocolClient` through streams in memory and checks which commands
 * fail when a target goes.
 */
import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { ProtocolClient } from "./protocol-client.ts";

test("a target that goes fails its unanswered commands and its frames', and no others", async () => {
  const input = new PassThrough();
  const client = new ProtocolClient({ input, output: new PassThrough() });
  const receive = (message: object) => input.write(`${JSON.stringify(message)}\0`);
  const results = Promise.allSettled(
    ["page", "frame", "other page"].map((id) => client.session(id).send("Page.enable")),
  );

  receive({ method: "Target.attachedToTarget", sessionId: "page", params: { sessionId: "frame" } });
  receive({ method: "Target.detachedFromTarget", params: { sessionId: "page" } });
  // Ids count from 1 in the order of sending, so 3 answers "other page". The frame gets no detach
  // message of its own.
  receive({ id: 3, result: {} });

  const gone = { reason: { message: "Page.enable: the target has gone" } };
  expect(await results).toMatchObject([gone, gone, { status: "fulfilled" }]);
});
