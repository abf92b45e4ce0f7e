import { fileExtension, mimeTypeForPath } from "#bridge/shared/mime-types.ts";

const extensionsByKind = {
  markdown: [".md", ".markdown", ".mdx"],
  html: [".html", ".htm"],
  svg: [".svg"],
  csv: [".csv", ".tsv"],
  xlsx: [".xlsx", ".xlsm"],
  docx: [".docx", ".docm"],
  pptx: [".pptx", ".pptm"],
  pdf: [".pdf"],
  archive: [".zip", ".tar", ".gz", ".tgz", ".bz2", ".xz", ".7z", ".rar", ".jar"],
  font: [".ttf", ".otf", ".woff", ".woff2", ".eot"],
  unsupported: ".doc .odt .pages .wpd .wps .xls .ods .numbers .ppt .odp .key".split(" "),
};

const mediaKinds = ["image", "video", "audio"] as const;
type MediaKind = (typeof mediaKinds)[number];

/** Decides which viewer or editor shows a file. */
export type FileKind = keyof typeof extensionsByKind | MediaKind | "code";

const kindByExtension = new Map(
  Object.entries(extensionsByKind).flatMap(([kind, extensions]) =>
    extensions.map((extension) => [extension, kind as FileKind] as const),
  ),
);

/** Goes by the path alone. Whatever has no viewer is opened as a text, if it turns out to be one. */
export function classifyFileKind(path: string): FileKind {
  return (
    kindByExtension.get(fileExtension(path)) ??
    mediaKinds.find((media) => mimeTypeForPath(path)?.startsWith(`${media}/`)) ??
    "code"
  );
}
