/**
 * The pressed key by its name in shortcuts. A layout without Latin letters, such as a Russian one, has
 * others in their places, and the browser goes by these places, too.
 */
export function shortcutKey({ key, code }: { key: string; code: string }): string {
  const [, letter] = /^Key(.)$/.exec(code) ?? [];
  return (letter && !/^[ -~]/.test(key) ? letter : key).toLowerCase();
}
