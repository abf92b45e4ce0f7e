/** What is used of the package, whose types are not those of Node's own copy. */
interface Undici {
  fetch(input: Parameters<typeof fetch>[0], init: object): Promise<Response>;
  Agent: new (options: { headersTimeout: number; bodyTimeout: number }) => object;
}

let client: Promise<typeof fetch> | undefined;

/**
 * For requests that a model answers. Node's own `fetch` gives up after five minutes without a word,
 * which a local model may need to read its prompt, and others to think.
 */
export const patientFetch: typeof fetch = async (input, init) =>
  (await (client ??= load()))(input, init);

async function load(): Promise<typeof fetch> {
  const undici: unknown = await import("undici");
  const { Agent, fetch: send } = undici as Undici;
  const dispatcher = new Agent({ headersTimeout: 0, bodyTimeout: 0 });
  // This fetch does not know the forms of Node's copy.
  return (input, init) =>
    init?.body instanceof FormData ? fetch(input, init) : send(input, { ...init, dispatcher });
}
