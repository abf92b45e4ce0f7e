/**
 * Forms search addresses from a home page that ends in a slash.
 */
export const browserHomePage = "https://www.google.com/";

export function browserSearchUrl(query: string, homePage = browserHomePage): string {
  // encodeURIComponent throws on a lone surrogate, so toWellFormed replaces those first.
  return `${homePage}search?q=${encodeURIComponent(query.toWellFormed())}`;
}
