// People pass secrets on command lines and in addresses, which a bundle otherwise shows as they are.

const masked = "[redacted]";
const secretWord = "(?:token|secret|passw|pwd|credential|cookie|auth|bearer|key)";
/** From its beginning: in a long text without one, other places to start would take minutes. */
const secretName = `(?<![\\w.-])(?=[\\w.-]*${secretWord})[\\w.-]+`;
const secretOption = new RegExp(`^(?=-)${secretName}$`, "i");
/** In an option, a variable, a header, a JSON text or a query. */
const assignment = new RegExp(`(${secretName}["']?\\s*[=:]\\s*)(?!//)[^&#]+`, "gi");
const userInfo = /(:\/\/)[^/?#]*@/g;

/** Masks what follows a secret-looking name, and the login in an address. */
export function maskArguments(args: readonly string[]): string[] {
  return args.map((text, index) =>
    secretOption.test(args[index - 1] ?? "") && !text.startsWith("-") ? masked : maskUrl(text),
  );
}

/** The same for a single argument. */
export function maskUrl(text: string): string {
  return text.replace(userInfo, `$1${masked}@`).replace(assignment, `$1${masked}`);
}

/** The same for a whole command line. */
export function maskCommand(line: string): string {
  const words = line.match(/(?:"[^"]*"|'[^']*'|[^\s"'])+|["']/g) ?? [];
  return maskArguments(words).join(" ");
}
