/**
 * A cookie as a browser accepts it in a frame of another site: with `SameSite=None`, and that only with
 * `Secure`, which localhost may set without TLS.
 */
export function cookieForFrame(cookie: string): string {
  const [nameAndValue, ...attributes] = cookie
    .split(";")
    .map((piece) => piece.trim())
    .filter((piece) => piece !== "");
  if (nameAndValue === undefined) return cookie;
  const kept = attributes.filter((piece) => !/^(samesite|secure$|partitioned$)/i.test(piece));
  return [nameAndValue, ...kept, "Secure", "SameSite=None"].join("; ");
}
