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
  if ("CookieStore" in window) keepStoredCookies(CookieStore.prototype);
}

/** The store's own default is `SameSite=Strict`, which it refuses in a frame, also to delete a cookie. */
function keepStoredCookies(store: CookieStore): void {
  const { set } = store;
  const inFrame = { sameSite: "none", partitioned: false } as const;
  store.set = function (this: CookieStore, cookie: string | CookieInit, value?: string) {
    const init = typeof cookie === "object" ? cookie : { name: cookie, value: value as string };
    return set.call(this, { ...init, ...inFrame });
  };
  store.delete = function (this: CookieStore, cookie: string | CookieStoreDeleteOptions) {
    const init = typeof cookie === "object" ? cookie : { name: cookie };
    return set.call(this, { ...init, value: "", expires: 0, ...inFrame });
  };
}
