/** The letter that stands for an app without a picture. */
export function initialOf(name: string): string {
  return /\S/u.exec(name)?.[0].toUpperCase() ?? "?";
}
