import { buildSettings } from "#ui/base/build-settings.ts";

/** The page of a package, whatever version the spec asks for. */
export function npmPackagePageUrl(spec: string): string {
  const name = /^(?:@[^/]*\/?)?[^@]*/.exec(spec)?.[0];
  return `${buildSettings.packageRegistrySite}/package/${name}`;
}
