import { lookup, type LookupAddress } from "node:dns";
import { lookup as lookupAll } from "node:dns/promises";
import { get as getPlainly, type IncomingMessage, type RequestOptions } from "node:http";
import { get as getSecurely } from "node:https";
import { BlockList, isIPv6, type LookupFunction } from "node:net";
import { networkInterfaces } from "node:os";
import { pipeline, type Readable } from "node:stream";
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

interface PublicPage {
  /** Where redirects have led: the links of the text are relative to it. */
  source: string;
  status: number | undefined;
  text: AsyncIterable<string>;
}

/**
 * Requests a page for a model, whose wishes may come from a text that it has read. So nothing on this
 * machine and in its network can be reached: whatever a name stands for is checked as it is connected.
 */
export async function getPublicPage(
  address: string,
  { headers, signal, isTrusted }: PageRequest,
): Promise<PublicPage> {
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
    const status = response.statusCode;
    if (!location || !/^30[12378]$/.test(String(status)))
      return { source: redirects > 0 ? url.href : address, status, text: readText(response) };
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
    /<(?:meta|\?xml)\s[^>]*(?:charset|encoding)=["']?([\w-]+)/i.exec(start.toString("latin1")) ??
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
    request(url, options, resolve).on("error", reject);
  });
}

export const notPublic = ({ host }: Pick<URL, "host">) =>
  new VelkrinStudioError(
    `${host} is on this computer or in its network. Only public pages and the app's own preview can be read, and in the embedded browser each site whose address the user has entered there himself since the application started.`,
    ErrorKind.Precondition,
  );

async function publicOnly(url: URL): Promise<RequestOptions> {
  if (!(await isPublic(url))) throw notPublic(url);
  // Node's own agent uses the user's proxy, and looks up only the names that it connects without it.
  const agent = process.env.NODE_USE_ENV_PROXY === "1" ? undefined : false;
  return { agent, lookup: lookupPublic };
}

/** The name may stand for something else by the time it is connected. */
const lookupPublic: LookupFunction = (host, options, done) =>
  lookup(host, options, (error, found, family) =>
    done(!error && holdsPrivate([found].flat()) ? notPublic({ host }) : error, found, family),
  );

/** For a page that another program loads. Often the user's proxy alone finds out what a name stands for. */
export async function isPublic({ hostname }: URL): Promise<boolean> {
  if (privateName.test(hostname)) return false;
  const host = hostname.replace(/^\[|\]$/g, "");
  return !holdsPrivate(await lookupAll(host, { all: true }).catch(() => []));
}

function holdsPrivate(found: (string | LookupAddress)[]): boolean {
  const blockList = listPrivateAddresses();
  return found
    .map((one) => (typeof one === "string" ? one : one.address))
    .some((address) => blockList.check(address, isIPv6(address) ? "ipv6" : "ipv4"));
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
