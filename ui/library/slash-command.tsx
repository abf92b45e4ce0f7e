/**
 * Shows a command as inline code; without a name, just the slash.
 */
export function SlashCommand({ name = "" }: { name?: string }) {
  return <code className="rounded-1 bg-select px-1 text-code wrap-anywhere">/{name}</code>;
}
