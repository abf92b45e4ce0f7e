import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";
import { keptNote } from "./common.ts";

const path = z.string().min(1);

const fileImportEntrySchema = z.object({
  /** Absolute: a file or folder anywhere on the disk. */
  sourcePath: path,
  destPath: path,
  overwrite: z.boolean().optional(),
});

const pathTransferEntrySchema = z.object({
  from: path,
  to: path,
  overwrite: z.boolean().optional(),
});

/** `error` is present exactly when `ok` is false. */
const fileOperationResultSchema = z.object({
  path: z.string(),
  ok: z.boolean(),
  error: z.string().optional(),
});
export type FileOperationResult = z.infer<typeof fileOperationResultSchema>;

const fileImportResultSchema = z.object({
  sourcePath: z.string(),
  destPath: z.string(),
  ok: z.boolean(),
  error: z.string().optional(),
});

const onePath = z.object({ appId: z.number(), path });
const transfers = z.object({
  appId: z.number(),
  entries: z.array(pathTransferEntrySchema).min(1),
});
const results = z.object({ results: z.array(fileOperationResultSchema), warning: keptNote });

const filesOf = ({ appId }: { appId: number }): QueryInvalidationScope[] => [
  { family: "app", appId },
  { family: "uncommitted-files", appId },
];

/**
 * Paths are relative to the app's folder, but for the sources of an import. A batch returns one
 * result an entry, in order; an entry that fails does not stop the others.
 */
export const fileManagerContracts = {
  importExternalFiles: defineContract({
    channel: "file-manager:import-external-files",
    input: z.object({ appId: z.number(), entries: z.array(fileImportEntrySchema).min(1) }),
    output: z.object({ results: z.array(fileImportResultSchema), warning: keptNote }),
    invalidates: filesOf,
  }),
  createFile: defineContract({
    channel: "file-manager:create-file",
    input: onePath,
    output: z.void(),
    invalidates: filesOf,
  }),
  createFolder: defineContract({
    channel: "file-manager:create-folder",
    input: onePath,
    output: z.void(),
    invalidates: filesOf,
  }),
  deletePaths: defineContract({
    channel: "file-manager:delete-paths",
    input: z.object({ appId: z.number(), paths: z.array(path).min(1) }),
    output: results,
    invalidates: filesOf,
  }),
  copyPaths: defineContract({
    channel: "file-manager:copy-paths",
    input: transfers,
    output: results,
    invalidates: filesOf,
  }),
  movePaths: defineContract({
    channel: "file-manager:move-paths",
    input: transfers,
    output: results,
    invalidates: filesOf,
  }),
};
