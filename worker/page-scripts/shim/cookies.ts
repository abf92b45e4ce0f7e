import { cookieForFrame } from "#bridge/shared/preview-page/cookie-for-frame.ts";

/** The proxy changes the cookies of the app's server; many apps keep a login in one that the page sets. */
export function keepCookies(): void {
  const cookie = Object.getOwnPropertyDescriptor(Document.prototype, "cookie");
  if (!cookie?.set) return;
  const { set } = cookie;
  Object.defineProperty(Document.prototype, "cookie", {
    ...cookie,
    set(this: Document, text: unknown) {
      set.call(this, cookieForFrame(String(text)));
    },
  });
}
