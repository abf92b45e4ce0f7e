/**
 * The pressed key by its name in shortcuts. A layout without Latin letters, such as a Russian one, has
 * others in their places, and a French one has "à" in that of the 0. The browser goes by these places, too.
 */
export function shortcutKey({ key, code }: { key: string; code: string }): string {
  const [, sign] = /^(?:Key|Digit)(.)$/.exec(code) ?? [];
  return (sign && !/^[ -~]/.test(key) ? sign : key).toLowerCase();
}
