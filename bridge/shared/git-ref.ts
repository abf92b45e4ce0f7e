import { z } from "zod";

/** Names a commit or branch; git can't take it for an option. */
export const gitRefSchema = z
  .string()
  .min(1)
  .refine((ref) => !ref.startsWith("-"), "git ref must not start with '-'");
