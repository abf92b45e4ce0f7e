import { z } from "zod";

/** A database in which the SQL of an answer runs. */
export const sqlPlaceSchema = z.object({
  service: z.enum(["Neon", "Supabase"]),
  /** The id of its branch or project. */
  database: z.string(),
  isProduction: z.boolean(),
});
export type SqlPlace = z.infer<typeof sqlPlaceSchema>;

/** What becomes of an app's data when its code goes back to an earlier moment. */
export const dataReturnSchema = z.object({
  /** What is lost when the database goes back, too; null if it stays as it is. */
  lost: z
    .object({
      /** Entered or changed since; null for an unknown number. */
      rows: z.number().nullable(),
      /** Tables, types and functions that were created or changed since. */
      objects: z.array(z.string()),
    })
    .nullable(),
  /** Databases that keep what answers have changed there since. */
  staying: z.array(sqlPlaceSchema),
  /** The data of that moment are not kept. */
  isMissing: z.boolean(),
});
export type DataReturn = z.infer<typeof dataReturnSchema>;

export const losesData = ({ lost }: DataReturn): boolean =>
  lost !== null && (lost.rows !== 0 || lost.objects.length > 0);

/** Whether the user has nothing to decide about. */
export const isHarmless = (data: DataReturn): boolean =>
  !data.isMissing && data.staying.length === 0 && !losesData(data);
