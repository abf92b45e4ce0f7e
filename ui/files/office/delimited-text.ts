/** One line of CSV or of tab-separated text, with quotes where a field needs them or usually has some. */
export function joinFields(
  fields: readonly string[],
  delimiter: string,
  isUsual: (field: string) => boolean = () => false,
): string {
  const needsQuotes = (field: string) =>
    field.includes(delimiter) || /["\r\n]/.test(field) || isUsual(field);
  return fields
    .map((field) => (needsQuotes(field) ? `"${field.replaceAll('"', '""')}"` : field))
    .join(delimiter);
}
