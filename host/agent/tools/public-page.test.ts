import { expect, test, vi } from "vitest";
import { getPublicPage } from "./public-page.ts";

test.each(["intranet", "wiki.corp.internal", "localhost.", "10.0.0.1", "[::1]"])(
  "a model reads nothing of %s through the user's proxy either",
  async (host) => {
    vi.stubEnv("NODE_USE_ENV_PROXY", "1");
    const request = { signal: AbortSignal.timeout(10_000), isTrusted: async () => false };
    await expect(getPublicPage(`http://${host}/`, request)).rejects.toThrow("in its network");
  },
);
