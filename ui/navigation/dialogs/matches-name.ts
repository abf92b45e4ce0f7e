/** A filter for what one searches by name. */
export function matchesName(search: string): (item: { name: string }) => boolean {
  const wanted = search.trim().toLowerCase();
  return ({ name }) => name.toLowerCase().includes(wanted);
}
