import { setTimeout as delay } from "node:timers/promises";
import type { LanguageModelV4Middleware } from "@ai-sdk/provider";
import { fieldOf, httpStatusOf } from "./error-fields.ts";

/** Too many requests, and two ways to say that the provider is overloaded. */
const busyStatuses = new Set([429, 503, 529]);

/**
 * An empty account, a day's quota, and a request larger than a minute's come with the same status, but
 * no waiting helps.
 */
const hopeless = /insufficient_quota|per.?day|limit: 0\b|request too large/i;

const maxAttempts = 10;
const longestWaitMs = 15 * 60_000;

/** Waits as long as a busy provider says. `onWait` gets the end of a wait, and then undefined. */
export function waitForBusyProvider(
  onWait: (until: Date | undefined) => void,
): LanguageModelV4Middleware {
  return {
    specificationVersion: "v4",
    async wrapStream({ doStream, params: { abortSignal } }) {
      let rest = longestWaitMs;
      for (let attempt = 1; ; attempt++) {
        try {
          return await doStream();
        } catch (error) {
          // When several models have failed, the last one's answer is the cause.
          const refusal = httpStatusOf(error) ? error : fieldOf(error, "cause");
          if (!busyStatuses.has(httpStatusOf(refusal) ?? 0)) throw error;
          const wait = usefulWait(refusal, attempt);
          rest -= wait;
          // Else the library would try again, and too soon.
          if (rest < 0 || attempt === maxAttempts)
            throw Object.assign(Object(error), { isRetryable: false });
          onWait(new Date(Date.now() + wait));
          await delay(wait, undefined, { signal: abortSignal }).finally(() => onWait(undefined));
        }
      }
    },
  };
}

/** In milliseconds. */
function usefulWait(error: unknown, attempt: number): number {
  const body = String(fieldOf(error, "responseBody"));
  if (hopeless.test(body)) return Infinity;
  const header = (name: string) => String(fieldOf(fieldOf(error, "responseHeaders"), name));
  const after = header("retry-after");
  const stated = [
    Number(header("retry-after-ms")),
    Number(after) * 1000,
    Date.parse(after) - Date.now(),
    // Google says it only here.
    Number(/"retryDelay":\s*"([\d.]+)s"/.exec(body)?.[1]) * 1000,
  ];
  return stated.find((wait) => wait >= 0) ?? Math.min(60, 2.5 * 2 ** attempt) * 1000;
}
