import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { savedFileSchema, seenVersion } from "./common.ts";
import { editedFilesOf } from "./scopes.ts";

/** Paths are relative to the app's folder. */
const fileShape = { appId: z.number(), relPath: z.string() };

export const officeContracts = {
  /** Null when there is no such document. */
  parseFile: defineContract({
    channel: "office-parse-file",
    /** With `unsaved`, what `encodeFile` has returned is read in place of the file. */
    input: z.object({ ...fileShape, unsaved: z.string().optional() }),
    output: z.object({ kind: z.enum(["docx", "pptx", "xlsx"]), data: z.unknown() }).nullable(),
  }),
  /** A hash of the content of any file, by which an editor sees a change. Null without the file. */
  getFileVersion: defineContract({
    channel: "office-get-file-version",
    input: z.object(fileShape),
    output: z.string().nullable(),
  }),
  /** The bytes that a save would write, in base64. */
  encodeFile: defineContract({
    channel: "office-encode-file",
    input: z.object({ kind: z.enum(["docx", "xlsx"]), tree: z.unknown() }),
    output: z.string(),
  }),
  writeXlsxFile: defineContract({
    channel: "office-write-xlsx-file",
    input: z.object({ ...fileShape, workbook: z.unknown(), seen: seenVersion }),
    output: savedFileSchema,
    invalidates: editedFilesOf,
  }),
  writeDocxFile: defineContract({
    channel: "office-write-docx-file",
    input: z.object({ ...fileShape, document: z.unknown(), seen: seenVersion }),
    output: savedFileSchema,
    invalidates: editedFilesOf,
  }),
};
