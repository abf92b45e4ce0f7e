/** What is used of the package, whose types are not those of Node's own copy. */
interface Undici {
  fetch(input: Parameters<typeof fetch>[0], init: object): Promise<Response>;
  Agent: new (options: Patience) => object;
  EnvHttpProxyAgent: new (options: Patience & { noProxy: string }) => object;
}

type Patience = { headersTimeout: number; bodyTimeout: number };

let client: Promise<typeof fetch> | undefined;

/**
 * For requests that a model answers. Node's own `fetch` gives up after five minutes without a word,
 * which a local model may need to read its prompt, and others to think.
 */
export const patientFetch: typeof fetch = async (input, init) =>
  (await (client ??= load()))(input, init);

async function load(): Promise<typeof fetch> {
  const undici: unknown = await import("undici");
  const { Agent, EnvHttpProxyAgent, fetch: send } = undici as Undici;
  const patience = { headersTimeout: 0, bodyTimeout: 0 };
  const noProxy = ["localhost,127.0.0.1,::1", process.env.no_proxy ?? process.env.NO_PROXY ?? ""];
  // As Node's own: the user's network may have no other way out. A model of this machine needs none.
  const dispatcher =
    process.env.NODE_USE_ENV_PROXY === "1"
      ? new EnvHttpProxyAgent({ ...patience, noProxy: noProxy.join(",") })
      : new Agent(patience);
  // This fetch does not know the forms of Node's copy.
  return (input, init) =>
    init?.body instanceof FormData ? fetch(input, init) : send(input, { ...init, dispatcher });
}
