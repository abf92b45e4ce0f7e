import { connect } from "node:net";
import { expect, test, vi } from "vitest";
import { getPublicPage } from "./public-page.ts";

vi.mock("node:net", async (importOriginal) => {
  const net = await importOriginal<typeof import("node:net")>();
  const refuse = vi.fn(() => {
    throw new Error("No network here");
  });
  return { ...net, connect: refuse };
});

const request = { signal: AbortSignal.timeout(10_000), isTrusted: async () => false };

test.each([
  ["http://a.example/", 80],
  ["https://a.example/", 443],
  ["https://a.example:8443/", 8443],
])("%s is requested on port %i", async (address, port) => {
  await expect(getPublicPage(address, request)).rejects.toThrow("No network here");
  expect(connect).toHaveBeenLastCalledWith(expect.objectContaining({ port }));
});

test.each(["intranet", "wiki.corp.internal", "localhost.", "10.0.0.1", "[::1]"])(
  "a model reads nothing of %s through the user's proxy either",
  async (host) => {
    vi.stubEnv("NODE_USE_ENV_PROXY", "1");
    await expect(getPublicPage(`http://${host}/`, request)).rejects.toThrow("in its network");
  },
);
