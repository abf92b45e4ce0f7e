export interface ComponentLocation {
  /** With forward slashes. */
  relativePath: string;
  lineNumber: number;
  columnNumber: number;
}

/** Reads "path:line:column", as the component tagger writes it. The path may contain colons. */
export function parseComponentId(id: string): ComponentLocation | null {
  const parts = id.split(":");
  const columnNumber = Number.parseInt(parts.pop() ?? "", 10);
  const lineNumber = Number.parseInt(parts.pop() ?? "", 10);
  const relativePath = parts.join(":").replaceAll("\\", "/");
  if (!relativePath || Number.isNaN(lineNumber) || Number.isNaN(columnNumber)) return null;
  return { relativePath, lineNumber, columnNumber };
}
