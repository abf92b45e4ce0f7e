/** Such as "1 file" and "2 files". */
export function countOf(count: number | string, one: string, many = `${one}s`): string {
  return `${count} ${String(count) === "1" ? one : many}`;
}
