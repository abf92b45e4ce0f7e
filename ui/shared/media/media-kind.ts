export type MediaKind = "video" | "audio" | "image";

const patterns: [MediaKind, RegExp][] = [
  ["video", /^data:video|\.(?:mp4|m4v|webm|mov|mkv|avi|ogv)$/i],
  ["audio", /^data:audio|\.(?:mp3|wav|ogg|m4a|aac|flac|opus|wma)$/i],
  ["image", /^data:image|\.(?:jpe?g|png|gif|webp|svg|bmp|ico|avif)$/i],
];

/** What a URL or a file name holds, by its end; null for documents and everything else. */
export const mediaKindOf = (url: string): MediaKind | null =>
  patterns.find(([, pattern]) => pattern.test(url))?.[0] ?? null;
