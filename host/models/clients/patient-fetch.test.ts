/*
 * Checks which way `patientFetch` takes by letting two local servers, one of them in the part of
 * the proxy, answer with their own name.
 */
import { createServer } from "node:http";
import { expect, onTestFinished, test, vi } from "vitest";
import { patientFetch } from "./patient-fetch.ts";

async function listen(answer: string): Promise<string> {
  // A proxy is sent the whole URL and a server only the path, so the echo tells them apart.
  const server = createServer((request, response) => response.end(`${answer} ${request.url}`));
  await new Promise<void>((resolve) => void server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  return `http://127.0.0.1:${(server.address() as { port: number }).port}`;
}

test("requests to providers go through the user's proxy, and those to this machine do not", async () => {
  // Must precede the first `patientFetch`, which reads the environment once and keeps its client.
  vi.stubEnv("NODE_USE_ENV_PROXY", "1");
  vi.stubEnv("HTTP_PROXY", await listen("proxy"));
  onTestFinished(() => void vi.unstubAllEnvs());
  const read = async (url: string) => (await patientFetch(url)).text();
  expect(await read("http://provider.test/v1")).toBe("proxy http://provider.test/v1");
  expect(await read(`${await listen("local")}/v1`)).toBe("local /v1");
});
