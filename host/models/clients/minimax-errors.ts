import { z } from "zod";

const refusalSchema = z.object({
  base_resp: z.object({ status_code: z.int().positive(), status_msg: z.string() }),
});

/** All others are requests that it does not like. */
const statuses: Readonly<Record<number, number>> = {
  1002: 429,
  1004: 401,
  1008: 402,
  1039: 429,
  2049: 401,
};

/** MiniMax answers with status 200 also when it refuses a request. */
export function withMiniMaxErrors(send: typeof fetch): typeof fetch {
  return async (input, init) => {
    const response = await send(input, init);
    if (!response.ok || !response.headers.get("content-type")?.includes("json")) return response;
    const refusal = refusalSchema.safeParse(
      await response
        .clone()
        .json()
        .catch(() => null),
    );
    if (!refusal.success) return response;
    const { status_code: code, status_msg: message } = refusal.data.base_resp;
    return Response.json({ error: { message } }, { status: statuses[code] ?? 400 });
  };
}
