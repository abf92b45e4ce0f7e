type Route<Context> = (context: Context, ...parameters: string[]) => unknown;

/** By "METHOD /path", in which each `*` stands for one segment that the route receives. */
export type Routes<Context> = Record<string, Route<Context>>;

/** Thrown by a route to refuse its request with `{ message }`. */
export class Refusal extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

export function found<T>(value: T | undefined): T {
  if (value === undefined) throw new Refusal(404, "not found");
  return value;
}

/** What a route returns is sent as JSON, unless it is a response. */
export async function dispatch<Context>(
  routes: Routes<Context>,
  line: string,
  context: Context,
): Promise<Response> {
  try {
    for (const [pattern, route] of Object.entries(routes)) {
      const match = new RegExp(`^${pattern.replaceAll("*", "([^/]+)")}$`).exec(line);
      if (!match) continue;
      const result = await route(context, ...match.slice(1).map(decodeURIComponent));
      return result instanceof Response ? result : Response.json(result ?? {});
    }
    throw new Refusal(404, `No route for ${line}`);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return Response.json({ message: error.message }, { status: error.status });
  }
}
