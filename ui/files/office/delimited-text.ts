/** One line of CSV or of tab-separated text, with quotes where a field needs them or usually has some. */
export function joinFields(
  fields: readonly string[],
  delimiter: string,
  isUsual: (field: string, index: number) => boolean = () => false,
): string {
  const needsQuotes = (field: string, index: number) =>
    field.includes(delimiter) || /["\r\n]/.test(field) || isUsual(field, index);
  return fields
    .map((field, index) => (needsQuotes(field, index) ? `"${field.replaceAll('"', '""')}"` : field))
    .join(delimiter);
}
