import { z } from "zod";

const explanationSchema = z.object({ message: z.string() });

/** The `message` by which a service explains a refusal, if the body has one. */
export async function serviceMessageOf(response: Response): Promise<string | undefined> {
  const body: unknown = await response.json().catch(() => undefined);
  return explanationSchema.safeParse(body).data?.message;
}
