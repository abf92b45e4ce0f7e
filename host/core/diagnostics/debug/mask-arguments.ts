// People pass secrets on command lines and in addresses, which a bundle otherwise shows as they are.

const masked = "[redacted]";
const secretWord =
  "(?:token|secret|passw|passphrase|pass(?![a-z])|pwd|credential|cookie|auth|bearer|key)";
/** From its beginning: in a long text without one, other places to start would take minutes. */
const secretName = `(?<![\\w.-])(?=[\\w.-]*${secretWord})[\\w.-]+`;
const secretOption = new RegExp(`^(?=-)${secretName}$`, "i");
/** Options that take a login, password, token or key in many programs, and other things in some. */
const shortOption = /^-[akpstu]$/i;
/** With its value behind it. What has only small letters is an option of several letters. */
const joinedOption = /^(-[akpstu]=|-p(?![a-z-]+(?:=|$)))(.+)$/;
/** A number or port, a path, or a package with its scope. */
const isNoSecret = /^([\d.:]+|[./~].*|@[\w.-]+\/.*)$/;
/** In an option, a variable, a header, a JSON text or a query. */
const assignment = new RegExp(`(${secretName}["']?\\s*[=:]\\s*)(?!//)[^&#]+`, "gi");
const userInfo = /(:\/\/)[^/?#]*@/g;

/** Masks what follows a secret-looking name or may follow a short option, and the login in an address. */
export function maskArguments(args: readonly string[]): string[] {
  return args.map((text, index) => {
    const option = args[index - 1] ?? "";
    const isSecret =
      secretOption.test(option) || (shortOption.test(option) && !isNoSecret.test(text));
    if (isSecret && !text.startsWith("-")) return masked;
    const [, name, value = ""] = joinedOption.exec(text) ?? [];
    return name && !isNoSecret.test(value) ? name + masked : maskUrl(text);
  });
}

/** Masks the secrets in a single argument. */
export function maskUrl(text: string): string {
  return text.replace(userInfo, `$1${masked}@`).replace(assignment, `$1${masked}`);
}

/** Masks the secrets in a whole command line. */
export function maskCommand(line: string): string {
  const words = line.match(/(?:"[^"]*"|'[^']*'|[^\s"'])+|["']/g) ?? [];
  return maskArguments(words).join(" ");
}
