import {
  Archive,
  File,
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
import { classifyFileKind, type FileKind } from "./file-kinds.ts";

/** What a file is to the user, with its label and icon. */
export const fileCategories = {
  code: { label: "File", icon: <FileCode /> },
  document: { label: "Document", icon: <FileText /> },
  image: { label: "Image", icon: <Image /> },
  spreadsheet: { label: "Spreadsheet", icon: <Sheet /> },
  presentation: { label: "Presentation", icon: <Presentation /> },
  video: { label: "Video", icon: <Film /> },
  audio: { label: "Audio", icon: <Music /> },
  pdf: { label: "PDF", icon: <FileText /> },
  archive: { label: "Archive", icon: <Archive /> },
  font: { label: "Font", icon: <Type /> },
  binary: { label: "File", icon: <File /> },
};
export type FileCategory = keyof typeof fileCategories;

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

/** Office formats that have no viewer. */
const otherOfficeFormats: [FileCategory, string[]][] = [
  ["document", [".doc", ".odt", ".pages", ".wpd", ".wps"]],
  ["spreadsheet", [".xls", ".ods", ".numbers"]],
  ["presentation", [".ppt", ".odp", ".key"]],
];

export function fileCategory(path: string): FileCategory {
  const kind = classifyFileKind(path);
  if (kind !== "unsupported") return categoryByKind[kind];
  const extension = fileExtension(path);
  return otherOfficeFormats.find(([, formats]) => formats.includes(extension))?.[0] ?? "binary";
}

export const fileIcon = (path: string) => fileCategories[fileCategory(path)].icon;
