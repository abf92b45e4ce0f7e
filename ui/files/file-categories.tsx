/*
 * Sorts a file path into a category that the user understands, with a label and an icon. The path
 * is first classified by the viewer that shows it; a kind that has a viewer translates directly
 * into a category, and an unsupported one is sorted by its extension. The icon lookup goes through
 * the same decision, so icon and category agree.
 */
import {
  Archive,
  FileCode,
  FileText,
  Film,
  Image,
  Music,
  Presentation,
  Sheet,
  Type,
} from "lucide-react";
import { fileExtension } from "#bridge/shared/mime-types.ts";
import { phrase, verbatim } from "#ui/base/translations/translator.ts";
import { classifyFileKind, type FileKind } from "./file-kinds.ts";

/** What a file is to the user, with its label and icon. */
export const fileCategories = {
  code: { label: phrase("home:files.file"), icon: <FileCode /> },
  document: { label: phrase("home:files.document"), icon: <FileText /> },
  image: { label: phrase("home:files.image"), icon: <Image /> },
  spreadsheet: { label: phrase("home:files.spreadsheet"), icon: <Sheet /> },
  presentation: { label: phrase("home:files.presentation"), icon: <Presentation /> },
  video: { label: phrase("home:files.video"), icon: <Film /> },
  audio: { label: phrase("home:files.audio"), icon: <Music /> },
  pdf: { label: verbatim("PDF"), icon: <FileText /> },
  archive: { label: phrase("home:files.archive"), icon: <Archive /> },
  font: { label: phrase("home:files.font"), icon: <Type /> },
};
export type FileCategory = keyof typeof fileCategories;

/**
 * Leaving out "unsupported" lets the compiler demand an entry for each other kind, but
 * `fileCategory` has to deal with that one before it indexes.
 */
const categoryByKind: Record<Exclude<FileKind, "unsupported">, FileCategory> = {
  code: "code",
  html: "code",
  markdown: "document",
  docx: "document",
  svg: "image",
  image: "image",
  csv: "spreadsheet",
  xlsx: "spreadsheet",
  pptx: "presentation",
  video: "video",
  audio: "audio",
  pdf: "pdf",
  archive: "archive",
  font: "font",
};

/** The formats without a viewer that are no documents. */
const categoryByExtension = new Map<string, FileCategory>([
  ...[".xls", ".ods", ".numbers"].map((format) => [format, "spreadsheet"] as const),
  ...[".ppt", ".odp", ".key"].map((format) => [format, "presentation"] as const),
]);

/**
 * For example, "talk.key" is unsupported and found by extension as "presentation", while a ".doc"
 * is in neither list and falls through to "document".
 */
export function fileCategory(path: string): FileCategory {
  const kind = classifyFileKind(path);
  if (kind !== "unsupported") return categoryByKind[kind];
  return categoryByExtension.get(fileExtension(path)) ?? "document";
}

export const fileIcon = (path: string) => fileCategories[fileCategory(path)].icon;
