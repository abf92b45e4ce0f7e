import { lookup } from "node:dns";
import { once } from "node:events";
import { type AddressInfo, BlockList, createServer, type Socket } from "node:net";
import { expect, test, vi } from "vitest";
import { getPublicPage } from "./public-page.ts";

vi.mock("node:dns", { spy: true });
vi.mock("node:dns/promises", () => ({
  lookup: async (address: string) => (/^[\d.:]+$/.test(address) ? [{ address }] : []),
}));

const request = { signal: AbortSignal.timeout(30_000), isTrusted: async () => false };

/** By the time it is connected. */
function nameMeans(...addresses: string[]): void {
  const found = addresses.map((address) => ({ address, family: address.includes(":") ? 6 : 4 }));
  vi.mocked(lookup).mockImplementation((...input: unknown[]) => {
    const done = input.at(-1) as (error: null, all: typeof found) => void;
    done(null, found);
  });
}

test("an encrypted page is requested at a name's next address where the first is down", async () => {
  vi.spyOn(BlockList.prototype, "check").mockReturnValue(false);
  nameMeans("::1", "127.0.0.1");
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const page = getPublicPage(`https://a.example:${port}/`, request).catch(() => "hung up");
  const [visitor] = (await once(server, "connection")) as [Socket];
  const [greeting] = (await once(visitor, "data")) as [Buffer];
  expect(greeting[0]).toBe(0x16);
  visitor.destroy();
  expect(await page).toBe("hung up");
  server.close();
  vi.mocked(BlockList.prototype.check).mockRestore();
});

test.each([
  ["http:", "0"],
  ["https:", "0"],
  // Some sites are connected without the user's proxy.
  ["http:", "1"],
])(
  "a name that stands for this machine once it is connected is refused by %s with NODE_USE_ENV_PROXY=%s",
  async (protocol, usesProxy) => {
    vi.stubEnv("NODE_USE_ENV_PROXY", usesProxy);
    nameMeans("127.0.0.1");
    await expect(getPublicPage(`${protocol}//a.example/`, request)).rejects.toThrow("its network");
  },
);

test.each(["intranet", "wiki.corp.internal", "localhost.", "10.0.0.1", "[::1]"])(
  "a model reads nothing of %s through the user's proxy either",
  async (host) => {
    vi.stubEnv("NODE_USE_ENV_PROXY", "1");
    await expect(getPublicPage(`http://${host}/`, request)).rejects.toThrow("in its network");
  },
);
