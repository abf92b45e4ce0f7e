/*
 * Sends the same POST twice to a local server through fetchWithTimeout. The first time the server
 * drops the socket as soon as data arrives, so the error must carry answerLost; after the close
 * nothing listens on that port, and the connection failure must come through unchanged.
 */
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { expect, test } from "vitest";
import { fetchWithTimeout } from "../rate-limit.ts";
import { answerLost, explainLostAnswer } from "./lost-answer.ts";

test("SQL may have run once it was sent, and not when nobody received it", async () => {
  const server = createServer((socket) => socket.once("data", () => socket.destroy()));
  await once(server.listen(0, "127.0.0.1"), "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const run = () =>
    fetchWithTimeout("Supabase", url, { method: "POST", body: "{}" }).catch(explainLostAnswer);
  await expect(run()).rejects.toThrow(answerLost);
  await once(server.close(), "close");
  await expect(run()).rejects.toThrow(/^Supabase did not answer\./);
});
