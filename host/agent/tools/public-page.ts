import { lookup } from "node:dns/promises";
import { get as getPlainly, type IncomingMessage, type RequestOptions } from "node:http";
import { get as getSecurely } from "node:https";
import { BlockList, connect, isIP, isIPv6, type TcpNetConnectOpts } from "node:net";
import { networkInterfaces } from "node:os";
import { pipeline, type Readable } from "node:stream";
import { connect as encrypt, type ConnectionOptions } from "node:tls";
import { createBrotliDecompress, createGunzip, createInflate } from "node:zlib";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

const privateRanges = [
  "0.0.0.0/8 10.0.0.0/8 100.64.0.0/10 127.0.0.0/8 169.254.0.0/16 172.16.0.0/12 192.168.0.0/16",
  "198.18.0.0/15 224.0.0.0/3 ::/127 fc00::/7 fe80::/10 ff00::/8",
].flatMap((ranges) => ranges.split(" "));

/** Names that only a company's own network knows, or this machine. */
export const privateName =
  /^([^.:]+|.+\.(localhost|local|internal|intranet|private|corp|home|lan|home\.arpa))\.?$/i;

const maxRedirects = 10;

interface PageRequest {
  headers?: Record<string, string> | undefined;
  signal: AbortSignal;
  /** For an address that may be on this machine or in its network. */
  isTrusted(url: URL): Promise<boolean>;
}

/**
 * Requests a page for a model, whose wishes may come from a text that it has read. So nothing on this
 * machine and in its network can be reached: whatever a name stands for is checked as it is connected.
 */
export async function getPublicPage(
  address: string,
  { headers, signal, isTrusted }: PageRequest,
): Promise<AsyncIterable<string>> {
  let url = new URL(address);
  for (let redirects = 0; ; redirects++) {
    // What the fetch of browsers and of Node sends too. Some sites refuse requests without it.
    const own = { accept: "*/*", "accept-encoding": "identity", "user-agent": "node", ...headers };
    const options = {
      headers: own,
      signal,
      ...(!(await isTrusted(url)) && (await publicOnly(url))),
    };
    const response = await get(url, options);
    const { location } = response.headers;
    if (!location || !/^30[12378]$/.test(String(response.statusCode))) return readText(response);
    response.destroy();
    if (redirects === maxRedirects) throw new Error("The page redirects too often.");
    url = new URL(location, url);
  }
}

const unpackers = { gzip: createGunzip, deflate: createInflate, br: createBrotliDecompress };

/** Some services compress every answer, whatever the request says. */
function unpack(response: IncomingMessage): Readable {
  const encoding = response.headers["content-encoding"]?.toLowerCase();
  const createUnpacker = unpackers[encoding as keyof typeof unpackers];
  // Whoever reads the result learns of a failure there.
  return createUnpacker ? pipeline(response, createUnpacker(), () => {}) : response;
}

/** As browsers do, in the encoding that the server or the page names. Many older sites have their own. */
async function* readText(response: IncomingMessage): AsyncGenerator<string> {
  let decoder: TextDecoder | undefined;
  for await (const piece of unpack(response) as AsyncIterable<Buffer>) {
    decoder ??= createDecoder(response.headers["content-type"] ?? "", piece);
    yield decoder.decode(piece, { stream: true });
  }
}

function createDecoder(contentType: string, start: Buffer): TextDecoder {
  const [, name] =
    /charset=["']?([\w-]+)/i.exec(contentType) ??
    /<meta\s[^>]*charset=["']?([\w-]+)/i.exec(start.toString("latin1")) ??
    [];
  try {
    return new TextDecoder(name);
  } catch {
    return new TextDecoder();
  }
}

function get(url: URL, options: RequestOptions): Promise<IncomingMessage> {
  const request = url.protocol === "https:" ? getSecurely : getPlainly;
  return new Promise((resolve, reject) => {
    request(url, options, resolve).on("error", (error: NodeJS.ErrnoException) =>
      reject(error.code === "ERR_IP_BLOCKED" ? notPublic(url) : error),
    );
  });
}

export const notPublic = ({ host }: Pick<URL, "host">) =>
  new VelkrinStudioError(
    `${host} is on this computer or in its network. Only public pages and the app's own preview can be read.`,
    ErrorKind.Precondition,
  );

async function publicOnly(url: URL): Promise<RequestOptions> {
  if (process.env.NODE_USE_ENV_PROXY !== "1") {
    const blockList = listPrivateAddresses();
    return {
      // Without an agent, which is what a connection of one's own means, Node assumes port 80 for both.
      defaultPort: url.protocol === "https:" ? 443 : 80,
      // Node itself would not pass the list on for an encrypted connection.
      createConnection: (options) => {
        const socket = connect({ ...(options as TcpNetConnectOpts), blockList });
        if (url.protocol !== "https:") return socket;
        const servername = isIP(url.hostname) ? "" : url.hostname;
        return encrypt({ ...(options as ConnectionOptions), socket, servername });
      },
    };
  }
  // The user's proxy makes the connection, and may itself be on this machine.
  if (!(await isPublic(url))) throw notPublic(url);
  return {};
}

/** For a page that another program loads. Often the user's proxy alone finds out what a name stands for. */
export async function isPublic({ hostname }: URL): Promise<boolean> {
  if (privateName.test(hostname)) return false;
  const found = await lookup(hostname.replace(/^\[|\]$/g, ""), { all: true }).catch(() => []);
  const blockList = listPrivateAddresses();
  return !found.some((one) => blockList.check(one.address, one.family === 6 ? "ipv6" : "ipv4"));
}

function listPrivateAddresses(): BlockList {
  const list = new BlockList();
  const own = Object.values(networkInterfaces()).flatMap(
    (all) => all?.map(({ cidr }) => cidr) ?? [],
  );
  for (const range of [...privateRanges, ...own.filter((cidr) => cidr !== null)]) {
    const [address = "", prefix] = range.split("/");
    list.addSubnet(address, Number(prefix), isIPv6(address) ? "ipv6" : "ipv4");
  }
  return list;
}
