import { validationError } from "#bridge/shared/errors.ts";

export interface PackageSpec {
  name: string;
  raw: string;
  /** The version, range or tag after the name. */
  selector?: string;
  exact: boolean;
}

const namePart = "[a-z0-9][a-z0-9._-]*";
const specPattern = new RegExp(`^((?:@${namePart}/)?${namePart})(?:@(.*))?$`);

const labels = String.raw`[\dA-Za-z-]+(?:\.[\dA-Za-z-]+)*`;
const version = String.raw`\d+\.\d+\.\d+(?:-${labels})?(?:\+${labels})?`;
const exactVersion = new RegExp(`^${version}$`);
const otherSelectors = [
  /^(?:[xX*]|\d+(?:\.(?:\d+|[xX*])(?:\.[xX*])?)?)$/,
  new RegExp(String.raw`^[\^~](?:\d+(?:\.\d+)?|${version})$`),
  /^[A-Za-z][\w.-]*$/,
];
const tarball = /\.(?:tgz|tar|tar\.gz)$/i;

/** Accepts only packages of the registry: no option, file, address or alias gets to a command. */
export function parsePackageSpec(raw: string): PackageSpec | undefined {
  const [, name, selector] = specPattern.exec(raw) ?? [];
  if (!name) return undefined;
  if (selector === undefined) {
    return !name.startsWith("@") && tarball.test(name) ? undefined : { name, raw, exact: false };
  }
  const exact = exactVersion.test(selector);
  const isValid = exact || otherSelectors.some((pattern) => pattern.test(selector));
  // npm reads "name@file.tgz" as a file, although it looks like a tag.
  return isValid && !tarball.test(selector) ? { name, raw, selector, exact } : undefined;
}

export function parsePackageSpecs(packages: readonly string[]): PackageSpec[] {
  if (packages.length === 0) throw validationError("At least one npm package is required");
  const specs = new Map<string, PackageSpec>();
  for (const raw of packages) {
    const spec = parsePackageSpec(raw);
    if (!spec) throw validationError(`Invalid npm package spec: ${raw}`);
    if (specs.has(spec.name)) throw validationError(`Duplicate npm package: ${spec.name}`);
    specs.set(spec.name, spec);
  }
  return [...specs.values()];
}
