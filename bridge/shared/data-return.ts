import { z } from "zod";

/** A database in which the SQL of an answer runs. */
export const sqlPlaceSchema = z.object({
  service: z.enum(["Neon", "Supabase"]),
  /** The id of its branch or project. */
  database: z.string(),
  isProduction: z.boolean(),
});
export type SqlPlace = z.infer<typeof sqlPlaceSchema>;

export const lostDataSchema = z.object({
  /** Entered or changed since; null for an unknown number. */
  rows: z.number().nullable(),
  /** Tables, types and functions that were created or changed since. */
  objects: z.array(z.string()),
});
export type LostData = z.infer<typeof lostDataSchema>;

/** What becomes of an app's data when its code goes back to an earlier moment. */
export const dataReturnSchema = z.object({
  /** What is lost when the database goes back, too; null if it stays as it is. */
  lost: lostDataSchema.nullable(),
  /** Databases that keep what answers have changed there since. */
  staying: z.array(sqlPlaceSchema),
  /** The data of that moment are not kept. */
  isMissing: z.boolean(),
  /** The chats that have changed the database since, and whose code stays when that goes back. */
  laterChats: z.array(z.string()).optional(),
});
export type DataReturn = z.infer<typeof dataReturnSchema>;

export const losesData = ({ lost, laterChats = [] }: DataReturn): boolean =>
  lost !== null && (lost.rows !== 0 || lost.objects.length + laterChats.length > 0);

/**
 * Whether the user knows of the loss. He was told that all rows go that come until then: while an app is in
 * use, there are more each time that anybody counts them.
 */
export const isKnownLoss = ({ lost }: DataReturn, told: LostData | null | undefined): boolean =>
  lost === null ||
  ((lost.rows === 0 || (told !== null && told !== undefined && told.rows !== 0)) &&
    lost.objects.every((name) => told?.objects.includes(name)));

/** Whether the user has nothing to decide about. */
export const isHarmless = (data: DataReturn): boolean =>
  !data.isMissing && data.staying.length === 0 && !losesData(data);
