import type { ResponseTagKind } from "./vocabulary.ts";

interface ModelTag {
  /** Without these attributes the tag means nothing. */
  needs: readonly string[];
  /** "file": text that stands as it is, with no character escaped. */
  body: "none" | "text" | "file";
  /** Only the modes that build may write it. */
  changesApp?: true;
}

/** The tags that a model writes. All others are the host's. */
export const MODEL_TAGS: Partial<Record<ResponseTagKind, ModelTag>> = {
  write: { needs: ["path"], body: "file", changesApp: true },
  "search-replace": { needs: ["path"], body: "file", changesApp: true },
  "execute-sql": { needs: [], body: "file", changesApp: true },
  rename: { needs: ["from", "to"], body: "none", changesApp: true },
  delete: { needs: ["path"], body: "none", changesApp: true },
  copy: { needs: ["from", "to"], body: "none", changesApp: true },
  "add-dependency": { needs: ["packages"], body: "none", changesApp: true },
  command: { needs: ["type"], body: "none" },
  "chat-summary": { needs: [], body: "text" },
  "security-finding": { needs: ["title", "level"], body: "text" },
  "add-integration": { needs: [], body: "none" },
  "image-generation": { needs: ["path"], body: "none" },
  "video-generation": { needs: ["path"], body: "none" },
  "office-file": { needs: ["path"], body: "none" },
  read: { needs: ["path"], body: "none" },
};
