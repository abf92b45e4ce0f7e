import { fileExtension, mimeTypeForPath } from "#bridge/shared/mime-types.ts";
import { fileNameOf } from "#ui/shared/file-names.ts";

const extensionsByKind = {
  markdown: [".md", ".markdown", ".mdx"],
  html: [".html", ".htm"],
  svg: [".svg"],
  csv: [".csv", ".tsv"],
  xlsx: [".xlsx", ".xlsm"],
  docx: [".docx"],
  pptx: [".pptx", ".pptm"],
  pdf: [".pdf"],
  archive: [".zip", ".tar", ".gz", ".tgz", ".bz2", ".xz", ".7z", ".rar", ".jar"],
  font: [".ttf", ".otf", ".woff", ".woff2", ".eot"],
};

const mediaKinds = ["image", "video", "audio"] as const;
type MediaKind = (typeof mediaKinds)[number];

/** Decides which viewer or editor shows a file. */
export type FileKind = keyof typeof extensionsByKind | MediaKind | "code" | "unsupported";

const kindByExtension = new Map(
  Object.entries(extensionsByKind).flatMap(([kind, extensions]) =>
    extensions.map((extension) => [extension, kind as FileKind] as const),
  ),
);

const codeExtensions = new Set(
  `js mjs cjs jsx ts tsx mts cts css scss sass less styl
  json jsonc json5 yaml yml toml xml xsl xsd dtd graphql gql proto prisma
  c cc cpp cxx h hh hpp hxx cs go rs zig java kt kts scala groovy gradle swift m mm dart lua r jl
  nim py rb php pl pm sh bash zsh fish ps1 bat cmd sql sol tf tfvars hcl ex exs erl hrl hs
  clj cljs cljc edn fs fsx fsi vb vbs f f90 for
  env gitignore gitattributes editorconfig ini conf cfg properties lock npmrc nvmrc
  babelrc prettierrc eslintrc rtf tex rst org adoc asciidoc textile`.split(/\s+/),
);

const codeFileNames = new Set(
  "dockerfile makefile gemfile rakefile procfile license readme changelog authors notice".split(
    " ",
  ),
);

/** Goes by the path alone, never by the file's bytes. */
export function classifyFileKind(path: string): FileKind {
  const extension = fileExtension(path);
  const kind =
    kindByExtension.get(extension) ??
    mediaKinds.find((media) => mimeTypeForPath(path)?.startsWith(`${media}/`));
  if (kind) return kind;
  const isCode =
    codeExtensions.has(extension.slice(1)) || codeFileNames.has(fileNameOf(path).toLowerCase());
  return isCode ? "code" : "unsupported";
}
