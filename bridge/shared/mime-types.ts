/**
 * Looks up the MIME type of a path by its extension, and tells which extensions stand for binary
 * files. Two tables list extensions by type, and byExtension turns them round once, when the
 * module loads. A path goes through fileExtension to a key of that map, and binaryExtensions is
 * filtered from the same entries with isText, so a new table row reaches both.
 */
const mediaTypes = {
  "image/jpeg": [".jpg", ".jpeg"],
  "image/png": [".png"],
  "image/gif": [".gif"],
  "image/webp": [".webp"],
  "image/svg+xml": [".svg"],
  "image/bmp": [".bmp"],
  "image/x-icon": [".ico"],
  "image/avif": [".avif"],
  "image/tiff": [".tif", ".tiff"],
  "image/heic": [".heic"],
  "video/mp4": [".mp4"],
  "video/x-m4v": [".m4v"],
  "video/webm": [".webm"],
  "video/quicktime": [".mov"],
  "video/x-matroska": [".mkv"],
  "video/x-msvideo": [".avi"],
  "video/ogg": [".ogv"],
  "audio/mpeg": [".mp3"],
  "audio/wav": [".wav"],
  "audio/ogg": [".ogg"],
  "audio/mp4": [".m4a"],
  "audio/aac": [".aac"],
  "audio/flac": [".flac"],
  "audio/opus": [".opus"],
  "audio/x-ms-wma": [".wma"],
};

const documentTypes = {
  "application/pdf": [".pdf"],
  "text/html": [".html", ".htm"],
  "text/csv": [".csv"],
  "text/tab-separated-values": [".tsv"],
  "text/markdown": [".md", ".markdown"],
  "text/plain": [".txt"],
  "application/json": [".json"],
  "application/xml": [".xml"],
  "text/javascript": [".js", ".mjs"],
  "text/css": [".css"],
  "application/vnd.openxmlformats-officedocument.wordprocessingml.document": [".docx"],
  "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet": [".xlsx"],
  "application/vnd.ms-excel.sheet.macroEnabled.12": [".xlsm"],
  "application/vnd.openxmlformats-officedocument.presentationml.presentation": [".pptx"],
  "application/vnd.ms-powerpoint.presentation.macroEnabled.12": [".pptm"],
  "application/msword": [".doc"],
  "application/vnd.ms-excel": [".xls"],
  "application/vnd.ms-powerpoint": [".ppt"],
  "application/vnd.oasis.opendocument.text": [".odt"],
  "application/vnd.oasis.opendocument.spreadsheet": [".ods"],
  "application/vnd.oasis.opendocument.presentation": [".odp"],
  "font/ttf": [".ttf"],
  "font/otf": [".otf"],
  "font/woff": [".woff"],
  "font/woff2": [".woff2"],
  "application/vnd.ms-fontobject": [".eot"],
  "application/wasm": [".wasm"],
  "application/zip": [".zip"],
  "application/x-tar": [".tar"],
  "application/gzip": [".gz", ".tgz"],
  "application/x-7z-compressed": [".7z"],
  "application/vnd.rar": [".rar"],
};

/**
 * The row of "image/jpeg" becomes two entries, ".jpg" and ".jpeg". An extension listed under two
 * types would keep the later one.
 */
const byExtension = new Map(
  Object.entries({ ...mediaTypes, ...documentTypes }).flatMap(([type, extensions]) =>
    extensions.map((extension) => [extension, type] as const),
  ),
);

/** From the last dot on, in lower case. One that includes a slash matches no known type. */
export function fileExtension(path: string): string {
  const dot = path.lastIndexOf(".");
  // Without a dot the index is -1, and slice(-1) would return the last character, so that case
  // gives an empty string.
  return dot < 0 ? "" : path.slice(dot).toLowerCase();
}

/**
 * Gives undefined for an unknown extension or none. "a.tar.GZ" is looked up as ".gz" and gives
 * "application/gzip".
 */
export function mimeTypeForPath(path: string): string | undefined {
  return byExtension.get(fileExtension(path));
}

/**
 * The second alternative matches at the end of a type, so "image/svg+xml" counts as text, while
 * the type of ".docx", with "openxmlformats" in its middle, does not.
 */
const isText = (type: string) => /^text\/|\b(?:json|xml)$/.test(type);

/** Of files whose bytes are no text. */
export const binaryExtensions: readonly string[] = [...byExtension].flatMap(([extension, type]) =>
  isText(type) ? [] : extension,
);
