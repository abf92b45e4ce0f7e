export interface CodeExplorerInput {
  appPath: string;
  query: string;
  /** What the project brings along, its compiler among it. */
  mayRunTools: boolean;
  /** Relative to the app. */
  tsconfigPath?: string;
  tsBuildInfoCacheDir?: string;
  maxFiles?: number;
  maxDepth?: number;
}

export interface CodeExplorerRequest {
  requestId: number;
  input: CodeExplorerInput;
}

export type CodeExplorerResult =
  | { success: true; data: ExplorationReport }
  | { success: false; error: string };

export type CodeExplorerReply = CodeExplorerResult & { requestId: number };

export interface ExplorationReport {
  query: string;
  totalSymbols: number;
  totalFiles: number;
  indexedFileCount: number;
  indexMs: number;
  searchMs: number;
  files: ExploredFile[];
  truncated: boolean;
  notes: string[];
}

export interface ExploredFile {
  path: string;
  symbols: { name: string; kind: string; line: number }[];
  /** Each line begins with its number. */
  windows: { startLine: number; endLine: number; lines: string[] }[];
}

/** Names the project that a request is about. */
export function projectKey({ appPath, tsconfigPath = "" }: CodeExplorerInput): string {
  return `${appPath}\0${tsconfigPath}`;
}
