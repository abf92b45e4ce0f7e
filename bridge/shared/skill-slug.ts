/** Names a skill's file, and calls the skill after "/" in a prompt. Empty for an invalid name. */
export function skillSlug(name: string): string {
  return name
    .toLowerCase()
    .replaceAll(/[^a-z0-9]+/g, "-")
    .replaceAll(/^-|-$/g, "");
}
