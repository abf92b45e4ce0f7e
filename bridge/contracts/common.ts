import { z } from "zod";

/** The input of requests that only name an app. */
export const appRefSchema = z.object({ appId: z.number() });

/** The answer of requests that have nothing to tell but that they worked. */
export const okSchema = z.object({ ok: z.literal(true) });
