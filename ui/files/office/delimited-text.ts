/** One line of CSV or of tab-separated text, with quotes where a field needs them. */
export function joinFields(fields: readonly string[], delimiter: string): string {
  const needsQuotes = (field: string) => field.includes(delimiter) || /["\r\n]/.test(field);
  return fields
    .map((field) => (needsQuotes(field) ? `"${field.replaceAll('"', '""')}"` : field))
    .join(delimiter);
}
