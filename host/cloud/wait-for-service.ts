import { TimeLimitError, withTimeLimit } from "#host/base/time-limit.ts";

/** So long waits what can go on without the service. */
const patienceMs = 10_000;
/** And so long once it has waited in vain, until the service answers again. */
const shortPatienceMs = 1_000;

const silentServices = new Set<string>();

/** Rejects when the service takes too long. The request itself goes on. */
export async function waitForService<T>(
  service: "neon" | "supabase",
  request: Promise<T>,
): Promise<T> {
  const answer = request.then((value) => {
    silentServices.delete(service);
    return value;
  });
  try {
    return await withTimeLimit(answer, silentServices.has(service) ? shortPatienceMs : patienceMs);
  } catch (error) {
    if (error instanceof TimeLimitError) silentServices.add(service);
    throw error;
  }
}
